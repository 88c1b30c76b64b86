// A quick look at one's own change. `npm test` checks everything.
import { checkSources, runTests } from './checks.mjs';
import { ensurePackages } from './packages.mjs';
import { command, together } from './steps.mjs';
import { changedFiles, testsTouchedBy } from './testFiles.mjs';

/** As many as pass within seconds. */
const MOST_FILES = 24;

await command(async () => {
  await ensurePackages();
  const touched = testsTouchedBy(changedFiles());
  const nearest = touched.slice(0, MOST_FILES);
  await together(checkSources(), ...(nearest.length > 0 ? [runTests({ files: nearest })] : []));
  const left = touched.length - nearest.length;
  if (touched.length === 0) console.log('No unit test reaches what you changed.');
  if (left > 0)
    console.log(`The ${nearest.length} nearest tests ran; ${left} more reach what you changed: "npm test".`);
});
