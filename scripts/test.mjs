// Everything that is built is checked here; continuous integration runs the same command.
import { prepareBrowser } from './browser.mjs';
import { ensurePackages } from './packages.mjs';
import { command, run, tool } from './steps.mjs';

await command(async () => {
  await ensurePackages();
  await tool('format, lint and imports', 'biome', ['check', '--error-on-warnings', '.'], {
    remedy: '"npm run format" mends most of it.',
  });
  await run('rooms', process.execPath, ['scripts/rooms.mjs'], {
    remedy: 'Move what both rooms need into the lower one, or hand it over as an argument.',
  });
  await tool('types', 'tsc', ['--noEmit'], { remedy: 'Mend the types named above.' });
  await tool('unit tests', 'vitest', ['run'], { show: true, remedy: 'Run one file with "npx vitest FILE".' });

  const browser = await prepareBrowser();
  await tool('browser tests', 'vitest', ['run', '--config', 'e2e/vitest.config.mts'], {
    show: true,
    env: { VUROV_BROWSER: browser },
    remedy: 'Run one file with "npx vitest --config e2e/vitest.config.mts FILE".',
  });
});
