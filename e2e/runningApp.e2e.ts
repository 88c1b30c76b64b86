import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { AppRuntime } from '../src/services/runtime/appRuntime';
import { type AppBrowser, launch, serveApp } from './browser';

const ODESA = { latitude: 46.4475, longitude: 30.7465, accuracy: 8 };
/** The emulated car stands for a while before it drives off. */
const PATIENT = { timeout: 40_000 };

let browser: AppBrowser;
let server: Awaited<ReturnType<typeof serveApp>>;
let page: Page;

beforeAll(async () => {
  server = await serveApp();
  browser = await launch();
  await browser.context.grantPermissions(['geolocation']);
  await browser.context.setGeolocation(ODESA);
  page = await browser.open(server.url);
  await started();
});
afterAll(async () => {
  await browser.close();
  await server.close();
});

/** The region is there as soon as it is drawn. */
const started = () => page.waitForSelector('.maplibregl-map');
/** What a part of the running app shows just now. */
const shown = <Name extends 'link' | 'recorder' | 'routes' | 'position'>(name: Name) =>
  page.evaluate(name => __getRuntime!()[name].getSnapshot(), name) as Promise<
    ReturnType<AppRuntime[Name]['getSnapshot']>
  >;

it('goes on with the route and the recording by hand after a reload', async () => {
  await expect.poll(() => shown('position'), PATIENT).toMatchObject({ source: 'gnss' });
  await page.evaluate(() => {
    const { routes, recorder } = __getRuntime!();
    routes.start({ lat: 46.452, lon: 30.742, name: 'Stadium' });
    recorder.manualStart();
  });
  const goesOn = async () => {
    await expect
      .poll(() => shown('routes'), PATIENT)
      .toMatchObject({
        status: 'active',
        destination: { name: 'Stadium' },
      });
    expect(await shown('recorder')).toMatchObject({
      state: 'recording',
      current: { startReason: 'manual' },
    });
  };
  await goesOn();
  const first = (await shown('recorder')).current!.id;

  await page.reload();
  await started();
  // A new fix: the browser keeps old ones.
  await browser.context.setGeolocation({ ...ODESA, accuracy: 9 });
  await goesOn();
  expect((await shown('recorder')).current!.id).not.toBe(first);
  await page.evaluate(() => {
    __getRuntime!().recorder.manualStop();
    __getRuntime!().routes.stop();
  });
});

it('records the drive of a car whose adapter is connected', async () => {
  await page.evaluate(() => {
    const { link, setDevSettings } = __getRuntime!();
    setDevSettings({ showEmulators: true });
    link.startDiscovery();
    void link.connect('emulator:stn');
  });
  await expect.poll(async () => (await shown('link')).lastSpeed?.raw, PATIENT).toBeGreaterThan(5);
  const { state, trips, lastError } = await shown('recorder');
  expect([state, lastError]).toEqual(['recording', null]);
  expect(trips[0]).toMatchObject({ startReason: 'engine', adapterName: 'Emulator · OBDLink (STN)' });
  expect(browser.errors).toEqual([]);
});
