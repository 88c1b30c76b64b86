import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { AppRuntime } from '../src/services/runtime/appRuntime';
import { TAGLINE } from '../src/theme/tagline';
import { ODESA, openApp, PHONE, type RunningApp } from './browser';

let app: RunningApp;
let page: Page;

beforeAll(async () => {
  app = await openApp({ at: ODESA, size: PHONE });
  page = app.page;
});
afterAll(() => app.close());

/** The region is there as soon as it is drawn. */
const started = () => page.waitForSelector('.maplibregl-map');
/** What a part of the running app shows just now. */
const shown = <Name extends 'link' | 'recorder' | 'routes' | 'position'>(name: Name) =>
  page.evaluate(name => __getRuntime!()[name].getSnapshot(), name) as Promise<
    ReturnType<AppRuntime[Name]['getSnapshot']>
  >;

const press = (name: string | RegExp) => page.getByRole('button', { name }).click();
const flip = (name: string) => page.getByRole('switch', { name }).click({ force: true });

async function openDeveloperTools(): Promise<void> {
  await press(/^More/);
  await press(/^Developer/);
}

it('leads a newcomer to a map, by way of the adapter', async () => {
  await press('Get started');
  await press('Continue');
  await press('Connect');
  await page.getByRole('heading', { name: 'Vehicle' }).waitFor();
  await press('Back');
  await press('Skip for now');
  await press('Done');
  await started();
  await expect.poll(() => new URL(page.url()).pathname).toBe('/');
});

it('goes on with the route and the recording by hand after a reload', async () => {
  // The browser's fix is as old as itself by now, and too old for the app where the machine is slow.
  await app.context.setGeolocation({ ...ODESA, accuracy: 10 });
  await expect.poll(() => shown('position')).toMatchObject({ source: 'gnss' });
  await page.evaluate(() => {
    const { routes, recorder } = __getRuntime!();
    routes.start({ lat: 46.452, lon: 30.742, name: 'Stadium' });
    recorder.manualStart();
  });
  const goesOn = async () => {
    await expect
      .poll(() => shown('routes'))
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
  await app.context.setGeolocation({ ...ODESA, accuracy: 9 });
  await goesOn();
  expect((await shown('recorder')).current!.id).not.toBe(first);
  await page.evaluate(() => {
    __getRuntime!().recorder.manualStop();
    __getRuntime!().routes.stop();
  });
});

it('goes back from a screen that was loaded anew without another launch picture', async () => {
  await press(/^More/);
  await page.getByRole('heading', { name: 'More' }).waitFor();
  await page.reload();
  const picture = page.getByText(TAGLINE);
  await picture.waitFor();
  await picture.waitFor({ state: 'detached' });
  await page.goBack();
  await page.getByRole('heading', { name: 'More' }).waitFor({ state: 'hidden' });
  expect(await picture.count()).toBe(0);
});

it('withholds the satellites from the map, until the switch for that is off', async () => {
  await openDeveloperTools();
  await flip('GPS outage button on the map');
  await press(/^Close$/);
  // After a reload the browser's fix may be too old for the app.
  await app.context.setGeolocation(ODESA);
  await press(/±/);
  await press('Cut GPS');
  await page.getByText('Simulated GPS outage').waitFor();
  await page.getByText(/^0:0[1-9] · /).waitFor();
  expect(await shown('position')).toMatchObject({ simulatedOutage: { emulated: false } });
  await openDeveloperTools();
  await flip('GPS outage button on the map');
  expect(await shown('position')).not.toHaveProperty('simulatedOutage');
  await press(/^Close$/);
  await page.getByText('Simulated GPS outage').waitFor({ state: 'hidden' });
});

it('records how the emulated car drives the route, while the dot finds its way without satellites', async () => {
  await page.goto(`${app.url}/vehicle?emulators=1`);
  const adapter = page.getByRole('button', { name: /^Emulator · OBDLink \(STN\)/ });
  await adapter.waitFor();
  await app.context.setGeolocation(ODESA);
  await expect.poll(() => shown('position')).toMatchObject({ source: 'gnss' });
  await page.evaluate(() => __getRuntime!().routes.start({ lat: 46.452, lon: 30.742, name: 'Stadium' }));
  await adapter.click();
  // Such an adapter may need newer software, which a driver is told once.
  await page.getByRole('button', { name: 'Skip', exact: true }).click();
  await page.getByText('Engine running').waitFor();
  await expect.poll(async () => (await shown('routes'))?.guidance?.alongM).toBeGreaterThan(150);

  const dot = await shown('position');
  expect(dot).toMatchObject({ source: 'dr', simulatedOutage: { emulated: true } });
  expect(dot?.simulatedOutage?.errorM).toBeLessThan(15);
  const { state, trips, lastError } = await shown('recorder');
  expect([state, lastError]).toEqual(['recording', null]);
  expect(trips[0]).toMatchObject({ startReason: 'engine', adapterName: 'Emulator · OBDLink (STN)' });
  expect(app.errors).toEqual([]);
});

it('keeps what developers set when the app ends in the middle of a drive', async () => {
  await press(/^Back$/);
  await openDeveloperTools();
  await flip('Map matching on the map');
  await flip('Navigate without an adapter');
  await press(/^RPM period/);
  await press('Reset adapter firmware reminders');
  await press('OK');
  const opened = page.waitForEvent('popup');
  await press('Car screen: Android Auto');
  const car = await opened;
  await press('Simulate the system closing the app');
  const restarted = page.waitForEvent('load');
  await press('Close now');
  await restarted;
  await page.getByRole('heading', { name: 'Developer' }).waitFor();
  expect(car.isClosed()).toBe(true);
  expect(await page.evaluate(() => __getRuntime!().getDevSettings())).toMatchObject({
    showEmulators: true,
    showParticles: true,
    phoneOnly: true,
    outageButton: false,
    rpmPeriodS: 10,
  });
  expect(app.errors).toEqual([]);
});
