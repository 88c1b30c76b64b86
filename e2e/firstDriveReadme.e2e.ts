import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { buttonIn, DRIVE_HANG_MS, openApp, passSetUp, type RunningApp, SEEN } from './browser';
import { keepOwnTime } from './ownTime';

/** Far from the streets that lie in the project, like most who try them. */
const KYIV = { latitude: 50.45, longitude: 30.52, accuracy: 30 };

let app: RunningApp;
let page: Page;

beforeAll(async () => {
  app = await openApp({ at: KYIV, before: page => page.addInitScript(keepOwnTime) });
  page = app.page;
  page.setDefaultTimeout(DRIVE_HANG_MS);
});
afterAll(() => app.close());

/** What the README has in quotes about a drive without a car. */
const told = (() => {
  const [, text] = /\nTo drive without a car:\n\n(.*?)\n\n/s.exec(readFileSync('README.md', 'utf8'))!;
  return Array.from(text.matchAll(/"(.*?)"/g), ([, words]) => words).values();
})();

/** Does nothing but what the README says next. */
async function press(name: string): Promise<void> {
  expect(told.next().value).toBe(name);
  await buttonIn(page, new RegExp(`^${name.replaceAll(/[()]/g, '\\$&')}`)).click();
}
async function find(name: string): Promise<void> {
  await page.getByRole('textbox').filter(SEEN).pressSequentially(name);
  await press(name);
}

it('leads a newcomer to a drive without a car, as the README says', async () => {
  await passSetUp(page);
  await page.waitForSelector('.maplibregl-map');
  await press('Route');
  await find('Zooparkova Street');
  await press("I'm here");
  await press('Here');
  await page.getByText('Which way does it face?').waitFor();
  await page.mouse.click(640, 200);
  await press('Confirm');

  await press('Route');
  await find('Sehedska Street');
  await press('Start guidance');
  await page.goto(`${app.url}/vehicle?emulators=1`);
  await press('Emulator · OBDLink (STN)');
  await press('Skip');
  await buttonIn(page, 'Back').click();
  expect(told.next().done).toBe(true);

  // Only a dot that has followed the first turn sees the next one, and then the camera.
  for (const news of ['Turn left', 'Keep left', 'Slow down']) {
    await page.getByText(news, { exact: true }).filter(SEEN).first().waitFor();
  }
  expect(app.errors).toEqual([]);
});
