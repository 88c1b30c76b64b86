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

export function runUnitTests(files = []) {
  return tool('unit tests', 'vitest', ['run', ...files], {
    show: true,
    remedy: 'Run one file with "npm test FILE".',
  });
}

export function runBrowserTests(browser, files = []) {
  return tool('browser tests', 'vitest', ['run', '--config', 'e2e/vitest.config.mts', ...files], {
    show: true,
    env: { VUROV_BROWSER: browser },
    remedy: 'Run one file with "npm test FILE".',
  });
}
