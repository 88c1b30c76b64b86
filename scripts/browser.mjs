import { buildApp, buildDemoRegion } from './build.mjs';
import { ensureProgram, findProgram } from './programs.mjs';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];

/** The browser for the tests: the setting VUROV_BROWSER, or Chromium or Chrome on the path. */
export function findBrowser() {
  return process.env.VUROV_BROWSER || findProgram(NAMES);
}

/** Finds a browser, or installs Debian's where this user may. */
async function ensureBrowser() {
  return (
    findBrowser() ??
    ensureProgram({
      names: NAMES,
      packageName: 'chromium',
      purpose: 'Testing',
      remedy: 'Install Chromium or Chrome, or name the program in the setting VUROV_BROWSER.',
    })
  );
}

/** Builds the app with its demo region, and answers with the browser in which they can run. */
export async function prepareBrowser() {
  const browser = await ensureBrowser();
  await buildDemoRegion();
  await buildApp();
  return browser;
}
