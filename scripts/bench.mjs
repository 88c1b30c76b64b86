import { prepareBrowser } from './browser.mjs';
import { ensurePackages } from './packages.mjs';
import { command, tool } from './steps.mjs';

await command(async () => {
  await ensurePackages();
  const browser = await prepareBrowser();
  await tool('benchmarks', 'tsx', ['bench/run.ts', ...process.argv.slice(2)], {
    show: true,
    env: { VUROV_BROWSER: browser },
  });
});
