import { ensurePackages } from './packages.mjs';
import { command, tool } from './steps.mjs';

await command(async () => {
  await ensurePackages();
  await tool('map region', 'tsx', ['maps/region.ts', ...process.argv.slice(2)], { show: true });
});
