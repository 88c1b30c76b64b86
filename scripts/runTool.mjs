// "node scripts/runTool.mjs tsx FILE" runs a tool from the project's packages, and installs them first.
import { ensurePackages } from './packages.mjs';
import { command, tool } from './steps.mjs';

await command(async () => {
  await ensurePackages();
  const [program, ...args] = process.argv.slice(2);
  await tool([program, ...args].join(' '), program, args, { show: true });
});
