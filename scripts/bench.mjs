import { prepareBrowser } from './browser.mjs';
import { ensurePackages } from './packages.mjs';
import { command, tool } from './steps.mjs';
import { needsBrowser } from './testFiles.mjs';

await command(async () => {
  await ensurePackages();
  const names = process.argv.slice(2);
  const opensPage = names.length === 0 || names.some(needsBrowser);
  await tool('benchmarks', 'tsx', ['bench/run.ts', ...names], {
    show: true,
    env: { VUROV_BROWSER: opensPage ? await prepareBrowser() : '' },
  });
});
