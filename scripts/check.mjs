// A quick look at one's own change. `npm test` checks everything.
import { checkSources, runTests } from './checks.mjs';
import { ensurePackages } from './packages.mjs';
import { command, together } from './steps.mjs';
import { changedFiles, slowTests, testsTouchedBy } from './testFiles.mjs';

/** As many as pass within seconds, without those that drive for long. */
const MOST_FILES = 12;
const LONGEST_MS = 3000;

await command(async () => {
  await ensurePackages();
  const touched = testsTouchedBy(changedFiles());
  const slow = slowTests(LONGEST_MS);
  // The very nearest runs however long it takes.
  const nearest = touched.slice(0, MOST_FILES).filter((file, i) => i === 0 || !slow.includes(file));
  await together(checkSources(), ...(nearest.length > 0 ? [runTests({ files: nearest })] : []));
  const left = touched.length - nearest.length;
  if (touched.length === 0) console.log('No unit test reaches what you changed.');
  if (left > 0)
    console.log(`${nearest.length} near tests ran; ${left} more reach what you changed: "npm test".`);
});
