import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type AppBrowser, launch, passSetUp, rest, serveApp } from './browser';

let browser: AppBrowser;
let server: Awaited<ReturnType<typeof serveApp>>;

beforeAll(async () => {
  server = await serveApp();
  browser = await launch();
});
afterAll(async () => {
  await browser.close();
  await server.close();
});

interface Drawn {
  roads: number;
  streets: string[];
  /** Shapes of the outline around the region. */
  world: number;
  /** Badges, whose picture the app brings along. */
  cameras: number;
  land: string;
}

/** Waits until the map has drawn all it has to, and tells what is on it. */
async function drawn(page: Page): Promise<Drawn> {
  await page.waitForFunction(() => {
    const { map } = (document.querySelector('.maplibregl-map') ?? {}) as { map?: MapLibre };
    return map?.loaded() && map.areTilesLoaded() && !map.isMoving();
  });
  return page.evaluate(() => {
    const { map } = document.querySelector('.maplibregl-map') as unknown as { map: MapLibre };
    const features = map.queryRenderedFeatures();
    const from = (layer: string) => features.filter(({ sourceLayer }) => sourceLayer === layer);
    return {
      roads: from('transportation').length,
      streets: from('transportation_name').map(({ properties }) => properties.name),
      world: map.querySourceFeatures('world').length,
      cameras: features.filter(({ layer }) => layer.id === 'speed-camera-badge').length,
      land: String(map.getPaintProperty('background', 'background-color')),
    };
  });
}

interface MapLibre {
  loaded(): boolean;
  areTilesLoaded(): boolean;
  isMoving(): boolean;
  getPaintProperty(layer: string, name: string): unknown;
  querySourceFeatures(source: string): unknown[];
  queryRenderedFeatures(): { sourceLayer?: string; layer: { id: string }; properties: { name: string } }[];
}

it('shows the region’s streets, also with no network at all, by day and by night', async () => {
  const page = await browser.open(server.url);
  await passSetUp(page);
  const first = await drawn(page);
  expect(first.roads).toBeGreaterThan(10);
  expect(first.streets).toContainEqual(expect.stringMatching(/вулиця/));
  expect(first.world).toBeGreaterThan(0);
  await expect.poll(async () => (await drawn(page)).cameras).toBeGreaterThan(0);

  await page.evaluate(() => navigator.serviceWorker.ready);
  await browser.context.setOffline(true);
  await page.emulateMedia({ colorScheme: 'dark' });
  await page.reload();
  const offline = await drawn(page);
  expect(offline.roads).toBeGreaterThan(10);
  expect(offline.streets).toContainEqual(expect.stringMatching(/вулиця/));
  expect(offline.land).not.toBe(first.land);
  await browser.context.setOffline(false);
  await page.close();
  // The app may have looked for updates meanwhile.
  expect(browser.errors.filter(text => !text.includes('ERR_INTERNET_DISCONNECTED'))).toEqual([]);
});

it('leads every address without a screen to the map', async () => {
  const page = await browser.open(server.url);
  for (const path of ['/nowhere/at?all=1', '/_sitemap']) {
    await page.goto(server.url + path);
    await page.waitForURL(`${server.url}/`);
    // One only: each draws on its own.
    await page.locator('.maplibregl-map').waitFor();
  }
  await page.close();
});

it('says what to do where the browser cannot draw a map', async () => {
  const page = await browser.context.newPage();
  await page.addInitScript(() => {
    HTMLCanvasElement.prototype.getContext = () => null;
  });
  await page.goto(server.url);
  await page
    .getByRole('alert')
    .getByText(/graphics acceleration/)
    .waitFor();
});

it('says that the disk is too full for the first map, and brings it once there is room', async () => {
  const fresh = await launch();
  // Any page of the origin will do, as long as the limit is there before the app is.
  const page = await fresh.open(`${server.url}/build.json`);
  const session = await fresh.context.newCDPSession(page);
  await session.send('Storage.overrideQuotaForOrigin', { origin: server.url, quotaSize: 15_000_000 });
  await page.goto(server.url);
  await passSetUp(page);
  const refusal = page.getByRole('alert').getByText(/^Not enough free space for the map/);
  await refusal.waitFor();
  await session.send('Storage.overrideQuotaForOrigin', { origin: server.url });
  // Whoever is this quick may have to press twice: a moment passes until the app knows that there is room again.
  while (await refusal.isVisible()) {
    await page.getByRole('button', { name: /^Download: Odesa/ }).click();
    await rest(page, 500);
  }
  expect((await drawn(page)).roads).toBeGreaterThan(10);
  await fresh.close();
});
