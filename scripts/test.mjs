// Everything that is built is checked here; continuous integration runs the same command.
import { prepareBrowser } from './browser.mjs';
import { checkSources, runTests } from './checks.mjs';
import { ensurePackages } from './packages.mjs';
import { command, Failure, together } from './steps.mjs';
import { testsCalled } from './testFiles.mjs';

await command(async () => {
  const names = process.argv.slice(2);
  await ensurePackages();
  await (names.length > 0 ? runCalled(names) : runAll());
});

async function runAll() {
  const [browser] = await together(prepareBrowser(), checkSources());
  await runTests({ browser });
}

async function runCalled(names) {
  const { unit, browser } = testsCalled(names);
  if (unit.length + browser.length === 0)
    throw new Failure(`No test is called ${names.join(' or ')}.`, 'Name a test file, or a part of its path.');
  await runTests({
    files: [...unit, ...browser],
    browser: browser.length > 0 ? await prepareBrowser() : undefined,
  });
}
