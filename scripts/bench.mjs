import { ensurePackages } from './packages.mjs';
import { command, tool } from './steps.mjs';

await command(async () => {
  await ensurePackages();
  const { buildApp, buildDemoRegion } = await import('./build.mjs');
  const { ensureBrowser } = await import('./browser.mjs');
  const browser = await ensureBrowser();
  await buildDemoRegion();
  await buildApp();
  await tool('benchmarks', 'tsx', ['bench/run.ts', ...process.argv.slice(2)], {
    show: true,
    env: { VUROV_BROWSER: browser },
  });
});
