import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { Failure, run } from './steps.mjs';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];

/** The browser for the tests: the setting VUROV_BROWSER, or Chromium or Chrome on the path. */
export function findBrowser() {
  if (process.env.VUROV_BROWSER) return process.env.VUROV_BROWSER;
  const folders = (process.env.PATH ?? '').split(delimiter);
  return NAMES.flatMap(name => folders.map(folder => join(folder, name))).find(isProgram) ?? null;
}

/** Finds a browser, or installs Debian's where this user may. */
export async function ensureBrowser() {
  const found = findBrowser();
  if (found) return found;
  const remedy = 'Install Chromium or Chrome, or name the program in the setting VUROV_BROWSER.';
  const apt = '/usr/bin/apt-get';
  if (process.getuid?.() !== 0 || !isProgram(apt))
    throw new Failure('The browser tests found no browser.', remedy);
  await run('package lists', apt, ['update', '-q'], { remedy });
  await run('Chromium', apt, ['install', '-qy', '--no-install-recommends', 'chromium'], {
    remedy,
    env: { DEBIAN_FRONTEND: 'noninteractive' },
  });
  return findBrowser() ?? fail(remedy);
}

function fail(remedy) {
  throw new Failure('Chromium was installed but is not on the path.', remedy);
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
