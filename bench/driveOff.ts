import type { Page } from 'playwright-core';
import { connectCar } from '../e2e/emulatedCar';
import type { LatLon } from '../src/nav/geo/frame';

const START = { lat: 46.449503, lon: 30.753009 };
/** The car goes back and forth between them. */
const ENDS = [
  { lat: 46.444, lon: 30.765 },
  { lat: 46.4535, lon: 30.7455 },
];

/** Sends the emulated car and its phone along a route on the home screen, for as long as the page is open. */
export async function driveOff(page: Page): Promise<void> {
  // With its region there.
  await page.waitForSelector('.maplibregl-map');
  await page.evaluate(at => {
    phone.view = { at, accuracyM: 6, fromWifi: false, spoofedM: 0 };
  }, START);
  await page.waitForFunction(() => __getRuntime!().position.getSnapshot());
  await page.evaluate(() => __getRuntime!().setDevSettings({ showEmulators: true }));
  await connectCar(page);
  await page.evaluate(driveBackAndForth, ENDS);
  await page.waitForFunction(() => phone.drivenM > 20);
}

/** In the page: leads from one end to the next before the car has arrived. */
function driveBackAndForth(ends: LatLon[]): void {
  const { routes } = __getRuntime!();
  let next = 0;
  let driven: unknown;
  const lead = () => {
    const route = routes.getSnapshot();
    const plan = route?.plan;
    if (plan && plan !== driven) {
      driven = plan;
      phone.drive(plan.coordinates);
      car.speedKph = 45;
    } else if (!route || (plan && plan.lengthM - phone.drivenM < 150)) {
      routes.start(ends[next++ % ends.length]);
    }
  };
  lead();
  setInterval(lead, 1000);
}
