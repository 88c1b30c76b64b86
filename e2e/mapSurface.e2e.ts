import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { LatLon } from '../src/nav/geo/frame';
import { PHONE, rest } from './browser';
import { testPage } from './testPage';

const app = testPage('mapSurface', { folders: { '/maps/': 'build/maps' } });
let page: Page;

beforeEach(async () => {
  page = await app.open({ size: PHONE, language: 'uk' });
  await page.waitForFunction(() => surfacePage.isReady);
  await page.evaluate(() => surfacePage.car.place(3, 2500));
});
afterEach(() => expect(app.browser.errors).toEqual([]));

interface MapLibre {
  getBearing(): number;
  getPitch(): number;
  getZoom(): number;
  project(place: [lon: number, lat: number]): { x: number; y: number };
}

/** How the real map looks at the car. */
const look = () =>
  page.evaluate(() => {
    const { map } = document.querySelector('.maplibregl-map') as unknown as { map: MapLibre };
    const { lat, lon, headingRad = 0 } = surfacePage.car.position!;
    const { x, y } = map.project([lon, lat]);
    const offDeg = map.getBearing() - (headingRad * 180) / Math.PI;
    return {
      bearing: Math.round(map.getBearing()),
      /** How far the map is turned from the way the car goes. */
      offDeg: Math.abs(((((offDeg + 180) % 360) + 360) % 360) - 180),
      pitch: Math.round(map.getPitch()),
      zoom: map.getZoom(),
      x,
      y,
    };
  });

const onScreen = (places: LatLon[]) =>
  page.evaluate(places => {
    const { map } = document.querySelector('.maplibregl-map') as unknown as { map: MapLibre };
    return places.map(({ lat, lon }) => map.project([lon, lat]));
  }, places);

const NORTH_UP = { bearing: 0, pitch: 0, zoom: 16, x: expect.closeTo(196, -1), y: expect.closeTo(426, -1) };
const WAY_UP = { pitch: 50, zoom: 17, x: expect.closeTo(196, -1.5), y: expect.closeTo(682, -1.5) };

it('keeps the car in view: north up, then its way up, and again when the driver has looked around', async () => {
  await expect.poll(look).toMatchObject(NORTH_UP);
  await page.evaluate(() => surfacePage.car.drive(14));
  await expect.poll(look).toMatchObject(WAY_UP);
  await expect.poll(async () => (await look()).offDeg).toBeLessThan(15);

  await page.mouse.move(200, 400);
  await page.mouse.down();
  await page.mouse.move(100, 300, { steps: 5 });
  await page.mouse.up();
  await expect.poll(look).toMatchObject({ pitch: 0, zoom: 17 });
  await expect.poll(look).toMatchObject(WAY_UP);
  const notes = await page.evaluate(() => surfacePage.notes);
  expect(notes).toContain('camera follow-heading by itself: driving, the map left alone');
});

it('shows a new route whole, and takes an alternative that is pressed', async () => {
  await expect.poll(look).toMatchObject(NORTH_UP);
  const { route, other } = await page.evaluate(() => surfacePage.car.startRoute(5));
  const isWhole = async () =>
    (await onScreen([...route, ...other])).every(({ x, y }) => x >= 59 && x <= 334 && y >= 229 && y <= 653);
  await expect.poll(isWhole).toBe(true);
  await expect
    .poll(async () => {
      // The map may still be on its way.
      const [{ x, y }] = await onScreen([other[other.length >> 1]]);
      await page.mouse.click(x, y);
      // Two clicks at once would zoom in.
      await rest(page, 600);
      return page.evaluate(() => surfacePage.car.chosen);
    })
    .toContain(0);
});

it('names the street that a finger rests on', async () => {
  await expect.poll(look).toMatchObject(NORTH_UP);
  const press = async () => {
    await page.mouse.move(196, 426);
    await page.mouse.down();
    await rest(page, 700);
    await page.mouse.up();
    return page.evaluate(() => surfacePage.picks.at(-1));
  };
  await expect.poll(press).toMatchObject({ zoom: 16, street: { name: 'Піонерська вулиця' } });
});

it('follows the car on another map when the phone keeps the graphics of the first', async () => {
  await expect.poll(look).toMatchObject(NORTH_UP);
  const hasGraphics = () =>
    page.evaluate(() => !document.querySelector('canvas')!.getContext('webgl2')!.isContextLost());
  await page.evaluate(() => {
    document.querySelector('canvas')!.getContext('webgl2')!.getExtension('WEBGL_lose_context')!.loseContext();
  });
  expect(await hasGraphics()).toBe(false);
  await expect.poll(hasGraphics).toBe(true);
  await page.evaluate(() => surfacePage.car.drive(14));
  await expect.poll(look).toMatchObject(WAY_UP);
});

it('follows the car again when its region is back', async () => {
  await expect.poll(look).toMatchObject(NORTH_UP);
  await page.evaluate(() => surfacePage.removeRegion());
  await expect.poll(() => page.locator('.maplibregl-map').count()).toBe(0);
  await page.getByRole('button', { name: 'Завантажити', exact: true }).click();
  await page.waitForFunction(() => surfacePage.isReady);
  await expect.poll(look).toMatchObject(NORTH_UP);
});
