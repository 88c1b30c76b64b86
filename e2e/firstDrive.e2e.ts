import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { LatLon } from '../src/nav/geo/frame';
import { haversineM } from '../src/nav/geo/geodesy';
import { readLog } from '../src/triplog/testing/readLog';
import { buttonIn, DRIVE_HANG_MS, openApp, PHONE, passSetUp, type RunningApp, SEEN } from './browser';
import { installPhone } from './emulatedPhone';
import { keepOwnTime } from './ownTime';
import { ReadmePicture } from './readmePicture';
import { timedDrive, vehicleAddress } from './timedDrive';

/** In the middle of the map, beside the park. */
const START: LatLon = { lat: 46.44555, lon: 30.74966 };
const STOP = 'Marshala Govorova Street, 16';
const DESTINATION = 'Cherniakhovskoho Street, 3';
/** The driver turns right one street too early, and takes the next streets from there to the destination. */
const WRONG_TURN: LatLon[] = [
  { lat: 46.43915, lon: 30.7499 },
  { lat: 46.43916, lon: 30.74827 },
  { lat: 46.43838, lon: 30.74857 },
  { lat: 46.43849, lon: 30.74912 },
  { lat: 46.43803, lon: 30.74935 },
];

/** `npm run drive` lets people watch: in a window, or by pictures where there is no display. */
const watched = process.env.VUROV_DRIVE as 'window' | 'pictures' | undefined;
const PICTURES = 'build/pictures/drive';
const PICTURE_EVERY_MS = 3000;
/** To be copied to `docs/` when the looks have changed. */
const README_PICTURE = 'build/pictures/drive.jpg';
const readme = watched === 'pictures' ? new ReadmePicture() : null;
const LOOK_MS = { tap: 1200, place: 5000 };

let app: RunningApp;
let page: Page;
/** The line that the app told last, for those who make a drive of it. */
let route: LatLon[] = [];
/** Metres between the dot and the car, second by second. */
const missesM: number[] = [];

beforeAll(async () => {
  app = await openApp({
    size: PHONE,
    inWindow: watched === 'window',
    paints: Boolean(watched),
    before: async page => {
      page.on('console', message => listen(message.text()));
      await page.addInitScript(keepOwnTime);
      await page.addInitScript(installPhone);
      await page.addInitScript(at => {
        phone.view = { at, accuracyM: 6, fromWifi: false, spoofedM: 0 };
        // Many a phone's clock is off, and nobody knows it.
        phone.clockAheadMs = 12_000;
        setInterval(() => {
          const dot = globalThis.__getRuntime?.().position.getSnapshot();
          if (dot) console.debug(`dot ${JSON.stringify([phone.view!.at, dot])}`);
        }, 1000);
      }, START);
    },
  });
  page = app.page;
  page.setDefaultTimeout(DRIVE_HANG_MS);
});
afterAll(async () => {
  await readme?.save(app.context, README_PICTURE);
  await app.close();
});

function listen(text: string): void {
  const [, what, value] = /^(zel-demo-route|dot) (.*)$/.exec(text) ?? [];
  if (what === 'dot') {
    const [car, dot] = JSON.parse(value);
    missesM.push(haversineM(car, dot));
  } else if (what) {
    route = JSON.parse(value).map(([lat, lon]: number[]) => ({ lat, lon }));
  }
}

/** Gives those who watch the time to see what has changed. */
async function look(at: keyof typeof LOOK_MS): Promise<void> {
  if (watched) await page.waitForTimeout(LOOK_MS[at]);
}

async function press(name: string | RegExp): Promise<void> {
  await buttonIn(page, name).click();
  await look('tap');
}

async function find(text: string, name: string): Promise<void> {
  await page
    .getByRole('textbox')
    .filter(SEEN)
    .pressSequentially(text, { delay: watched && 150 });
  await press(new RegExp(`^${name}`));
}

const read = (text: string | RegExp) => page.getByText(text).filter(SEEN).first().waitFor();

/** Loads the app anew. The next emulated car drives along that line, from when the adapter can be connected. */
async function driveAlong(line: LatLon[], loadMs: number): Promise<void> {
  const drive = timedDrive(line, Date.now() + 3000 + 2 * loadMs);
  await page.addInitScript(drive => phone.follow(drive), drive);
  await page.goto(app.url + vehicleAddress(drive));
}

/** The route from its point next to one place to that next to another. */
function routeBetween(...places: [LatLon, LatLon]): LatLon[] {
  const [first, last] = places.map(place => {
    const awayM = route.map(point => haversineM(point, place));
    return awayM.indexOf(Math.min(...awayM));
  });
  return route.slice(first, last + 1);
}

it('leads from a fresh start to the destination', async () => {
  const endPictures = watched === 'pictures' ? takePictures() : null;
  await passSetUp(page);
  await press('Not now');
  await press('Route');
  await find('Чернахівського 3', DESTINATION);
  await press('Start guidance');
  await press('Route');
  await press('Add a stop');
  await find('Говорова 16', STOP);
  await read('My location');

  // Where emulated adapters are offered, the app tells its route.
  await page.goto(`${app.url}/vehicle?emulators=1`);
  await expect.poll(() => route.length).toBeGreaterThan(0);
  const loadMs = await page.evaluate(() => performance.now());
  const stop = await page.evaluate(() => __getRuntime!().routes.getSnapshot()!.stops[0]);
  await driveAlong(routeBetween(START, stop), loadMs);
  await press(/^Emulator · OBDLink \(STN\)/);
  await press('Skip');
  await read('Engine running');
  await press('Back');
  if (readme) {
    await read(/^([6-9]|1\d)0 m$/);
    await alone(() => readme.take(page));
  }
  await read("You've reached your stop");
  await look('place');

  await app.context.setOffline(true);
  await page.emulateMedia({ colorScheme: 'dark' });
  await driveAlong([...routeBetween(stop, WRONG_TURN[0]), ...WRONG_TURN.slice(1)], loadMs);
  await press('Connect');
  await press('Back');
  await page.locator('.maplibregl-canvas').waitFor();
  await read(/^[23]\d0 m$/);
  await page.evaluate(() => {
    phone.view!.jammed = true;
  });
  await read('No GPS signal');
  if (readme) await alone(() => readme.take(page));
  const beforeJam = missesM.length;
  const isLedAnew = () => __getRuntime!().routes.getSnapshot()?.planReason === 'off-route';
  await page.waitForFunction(isLedAnew);
  await read("You've arrived");
  await look('place');
  await endPictures?.();
  // A car that still drives begins the next recording at once.
  await page
    .getByRole('img', { name: /^(Speed )?0 / })
    .filter(SEEN)
    .waitFor();

  expect(median(missesM)).toBeLessThan(15);
  expect(median(missesM.slice(beforeJam))).toBeLessThan(15);
  // The new plan has its left turn first. The missed one may be called while the dot is still unsure of the street.
  const turns = /^now-stop-right (now-right )?now-left now-right arrived$/;
  expect((await heard()).join(' ')).toMatch(turns);
  expect(app.errors).toEqual([]);
});

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1];

/** What the voice said at the turns and at the destination, by the trip files. */
async function heard(): Promise<string[]> {
  for (const name of ['More', 'Trip recorder', 'Stop trip', 'Trips']) await press(name);
  // One from before the app was loaded anew, and one since then.
  const shares = page.getByRole('button', { name: 'Share', exact: true });
  await shares.nth(1).waitFor();
  const trips = new Map<string, string[]>();
  for (const share of await shares.all()) {
    const saving = page.waitForEvent('download');
    await share.click();
    const saved = await saving;
    const { lines } = await readLog(readFileSync(await saved.path()));
    trips.set(saved.suggestedFilename(), lines);
  }
  const lines = [...trips.keys()].sort().flatMap(name => trips.get(name)!);
  const phrases = lines.flatMap(line => /voice say ([\w-]+)/.exec(line)?.[1] ?? []);
  return phrases.filter(phrase => /^(now-|arrived)/.test(phrase));
}

/** The README's pictures have the page drawn in another size: taken meanwhile, one picture would spoil the other. */
function alone<Taken>(take: () => Promise<Taken>): Promise<Taken> {
  const taken = lastPicture.then(take);
  lastPicture = taken.catch(() => {});
  return taken;
}
let lastPicture: Promise<unknown> = Promise.resolve();

/** One every few seconds until the returned function is called. */
function takePictures(): () => Promise<void> {
  rmSync(PICTURES, { recursive: true, force: true });
  mkdirSync(PICTURES, { recursive: true });
  let isOver = false;
  const taking = (async () => {
    for (let number = 1; !isOver; number++) {
      const path = join(PICTURES, `${String(number).padStart(3, '0')}.png`);
      // A page that is just being loaded gives none.
      await alone(() => page.screenshot({ path })).catch(() => {});
      await new Promise(later => setTimeout(later, PICTURE_EVERY_MS));
    }
  })();
  return () => {
    isOver = true;
    return taking;
  };
}
