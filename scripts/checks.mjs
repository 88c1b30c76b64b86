// What `npm run check` and `npm test` have in common.
import { run, together, tool } from './steps.mjs';

/** Format, rooms and types: a few seconds for the whole project. */
export function checkSources() {
  return together(
    tool('format, lint and imports', 'biome', ['check', '--error-on-warnings', '.'], {
      remedy: '"npm run format" mends most of it.',
    }),
    run('rooms', process.execPath, ['scripts/rooms.mjs'], {
      remedy: 'Move what both rooms need into the lower one, or hand it over as an argument.',
    }),
    tool('types', 'tsc', ['--noEmit'], { remedy: 'Mend the types named above.' }),
  );
}

/** Unit tests and browser tests side by side, or those of these files. */
export function runTests({ files = [], browser = '' } = {}) {
  return tool('tests', 'vitest', ['run', ...files], {
    show: true,
    env: { VUROV_BROWSER: browser },
    remedy: 'Run one file with "npm test FILE".',
  });
}
