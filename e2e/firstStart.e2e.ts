import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { buttonIn, ODESA, openApp, type RunningApp, SEEN } from './browser';
import { fingerOn } from './finger';

let app: RunningApp;
let page: Page;
let finger: Awaited<ReturnType<typeof fingerOn>>;

beforeAll(async () => {
  app = await openApp({ at: ODESA, size: { width: 320, height: 568 } });
  page = app.page;
  finger = await fingerOn(page);
});
afterAll(() => app.close());

const tap = (name: string) => finger.tap(buttonIn(page, name));
const sees = (text: string) => page.getByText(text, { exact: true }).filter(SEEN).first().waitFor();

it('leads back through the first questions with the browser’s back key, and not out of the app', async () => {
  await tap('Get started');
  await sees('Your location');
  await tap('Continue');
  await sees('Connect your car');
  await page.goBack();
  await sees('Your location');
  await page.goBack();
  await sees('Stay found');
  for (const answer of ['Get started', 'Continue', 'Skip for now', 'Done']) await tap(answer);
  await page.locator('.maplibregl-map').filter(SEEN).waitFor();
  await expect.poll(() => new URL(page.url()).pathname).toBe('/');
});

it('shows the whole credit of the map beside the camera button of a narrow phone', async () => {
  const leftOfButton = async () => {
    const credit = await page.getByText('OpenStreetMap').filter(SEEN).boundingBox();
    const button = await buttonIn(page, /follow/i).boundingBox();
    return button!.x - credit!.x - credit!.width;
  };
  // The map writes its credit anew when its sources have loaded, and has none for that moment.
  await expect.poll(leftOfButton).toBeGreaterThan(0);
});

it('leads back through the tour of the map, and then to the map', async () => {
  // The browser's fix is as old as itself by now.
  await app.context.setGeolocation({ ...ODESA, accuracy: 10 });
  await tap('Show me');
  await tap('Next');
  await sees('2 OF 6');
  await page.goBack();
  await sees('1 OF 6');
  await page.goBack();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await tap('More');
  await page.getByRole('heading', { name: 'More' }).waitFor();
  await page.goBack();
  await buttonIn(page, 'More').waitFor();
});

it('closes what a finger has opened on the map with the back key, and stays in the app', async () => {
  await finger.hold({ x: 230, y: 190 });
  await buttonIn(page, "I'm here").waitFor();
  await page.goBack();
  await buttonIn(page, "I'm here").waitFor({ state: 'hidden' });
  await finger.hold({ x: 230, y: 190 });
  await tap("I'm here");
  await sees('Where is the car?');
  await page.goBack();
  await page.getByText('Where is the car?').waitFor({ state: 'hidden' });
  await buttonIn(page, 'More').waitFor();
});

it('leads from the search to where the car is placed, and back', async () => {
  await tap('Route');
  await tap('Odesa');
  await tap("I'm here");
  await sees('Where is the car?');
  await page.goBack();
  await page.getByText('Where is the car?').waitFor({ state: 'hidden' });
  await buttonIn(page, 'More').waitFor();
  await tap('More');
  await page.getByRole('heading', { name: 'More' }).waitFor();
  await page.goBack();
  await expect.poll(() => new URL(page.url()).pathname).toBe('/');
});

it.each([
  ['/place', '/route'],
  ['/place?place=%7B', '/route'],
  ['/guide/lesson?id=old', '/guide'],
  ['/map-setup', '/'],
  ['/no-such-screen', '/'],
])('leads on from %s, where there is nothing to show, to %s', async (from, to) => {
  await page.goto(app.url + from);
  await expect.poll(() => new URL(page.url()).pathname).toBe(to);
  if (to !== '/') await tap('Back');
  await buttonIn(page, 'More').waitFor();
  expect(app.errors).toEqual([]);
});
