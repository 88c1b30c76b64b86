// "npm run drive": a whole drive in a browser window, or as pictures where there is no display.
import { prepareBrowser } from './browser.mjs';
import { ensurePackages } from './packages.mjs';
import { command, tool } from './steps.mjs';

const { platform, env } = process;
const hasDisplay = platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);

await command(async () => {
  await ensurePackages();
  const browser = await prepareBrowser();
  await tool('drive', 'vitest', ['run', 'firstDrive.e2e'], {
    show: true,
    env: { VUROV_BROWSER: browser, VUROV_DRIVE: hasDisplay ? 'window' : 'pictures' },
  });
  if (!hasDisplay) {
    console.log('\nThere is no display here: the drive is in build/pictures/drive');
    console.log("The README's picture is taken anew: cp build/pictures/drive.jpg docs/");
  }
});
