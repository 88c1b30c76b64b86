/**
 * Runs the benchmarks: `npm run bench` all of them, `npm run bench speed` only `speed.bench.ts`.
 * A benchmark is a file here, NAME.bench.ts, whose default export prints its tables with `table`.
 */
import { readdirSync } from 'node:fs';

const SUFFIX = '.bench.ts';

const all = readdirSync(import.meta.dirname)
  .filter(file => file.endsWith(SUFFIX))
  .map(file => file.slice(0, -SUFFIX.length))
  .sort();
const asked = process.argv.slice(2);
const unknown = asked.filter(name => !all.includes(name));
if (unknown.length > 0) {
  console.error(`No benchmark is called ${unknown.join(' or ')}. There are: ${all.join(', ')}.`);
  process.exit(1);
}

async function runAll(names: string[]): Promise<void> {
  for (const name of names) {
    const { default: run } = (await import(`./${name}${SUFFIX}`)) as { default: () => void | Promise<void> };
    await run();
  }
}

runAll(asked.length > 0 ? asked : all).catch(error => {
  console.error(error);
  process.exitCode = 1;
});
