import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { serve } from '../scripts/serve.mjs';
import { type TextKey, uk } from '../src/i18n/strings';
import type { LatLon } from '../src/nav/geo/frame';
import { TAGLINE } from '../src/theme/tagline';
import type { LinkMemory } from '../src/vehicle/link/memory';
import { type AppBrowser, launch, PHONE, passSetUp, temporaryFolder } from './browser';
import { installPhone, type PhoneView } from './emulatedPhone';

/** On a road with a speed camera 400 m ahead. */
const START = { lat: 46.449503, lon: 30.753009 };
const DESTINATION = { lat: 46.444, lon: 30.765, name: 'Дача Ковалевського' };
/** In the other region. */
const WEST: LatLon = { lat: 46.445, lon: 30.7 };
const WEST_NAME = { uk: 'Одеса, Таїрова', en: 'Odesa, Tairova' };

/** In a side street that the car passes by. */
const CAFE = { lat: 46.4518, lon: 30.7545, name: 'Кафе «Пиріг»', category: 'cafe' } as const;

/** The emulated car takes its time. */
const LONG_MS = 240_000;

const PICTURES = 'build/pictures/home';
interface View {
  size: typeof PHONE;
  dark?: boolean;
  textSize?: string;
}

/** How drivers hold their phones; the last one leaves the cards the least room. */
const VIEWS = {
  light: { size: PHONE } as View,
  dark: { size: PHONE, dark: true } as View,
  landscape: { size: { width: PHONE.height, height: PHONE.width } } as View,
  tight: { size: { width: 360, height: 740 }, textSize: '130%' } as View,
};

const maps = temporaryFolder();
let server: Awaited<ReturnType<typeof serve>>;
let browser: AppBrowser;
let page: Page;

beforeAll(async () => {
  offerTwoRegions();
  rmSync(PICTURES, { recursive: true, force: true });
  mkdirSync(PICTURES, { recursive: true });
  server = await serve({ '/': 'build/app', '/maps/': maps });
  browser = await launch();
  page = await browser.open(server.url, {
    size: PHONE,
    language: 'uk',
    before: page => page.addInitScript(installPhone),
  });
  await passSetUp(page, uk);
  await page.getByRole('button', { name: new RegExp(`^${uk.download}: (?!${WEST_NAME.uk})`) }).click();
});
afterAll(async () => {
  await browser.close();
  await server.close();
  rmSync(maps, { recursive: true });
});

/** The second one has the first one's roads, a few streets farther west. */
function offerTwoRegions(): void {
  cpSync('build/maps', maps, { recursive: true });
  const { osm_date } = JSON.parse(readFileSync(join(maps, 'latest.json'), 'utf8'));
  const path = join(maps, osm_date, 'index.json');
  const catalog = JSON.parse(readFileSync(path, 'utf8'));
  catalog.regions.push({
    ...catalog.regions[0],
    region: 'odesa-west',
    name: WEST_NAME,
    bounds: [30.68, 46.43, 30.72, 46.46],
  });
  writeFileSync(path, JSON.stringify(catalog));
}

const t = (key: TextKey) => uk[key];
/** By what stands before its first value. */
const text = (key: TextKey) => page.getByText(t(key).split('{')[0].trim()).first();
const button = (key: TextKey) => page.getByRole('button', { name: t(key) }).first();
const see = (view: Partial<PhoneView>) =>
  page.evaluate(
    ([view, at]) => {
      phone.view = { at, accuracyM: 6, fromWifi: false, spoofedM: 0, ...phone.view, ...view };
    },
    [view, START] as const,
  );
const driven = (metres: number) => page.waitForFunction(metres => phone.drivenM > metres, metres);
const engineOff = () =>
  page.waitForFunction(() => __getRuntime!().link.getSnapshot().engine === 'ignition-off', null, {
    timeout: 90_000,
  });

/** Waits for the card that says this, and takes its pictures. */
async function shoot(name: string, key: TextKey, views = Object.keys(VIEWS) as (keyof typeof VIEWS)[]) {
  await text(key).waitFor();
  for (const view of views) {
    await show(VIEWS[view]);
    await page.screenshot({ path: join(PICTURES, `${name}-${view}.png`) });
  }
  await show(VIEWS.light);
}

async function show({ size, dark = false, textSize = '' }: View): Promise<void> {
  await page.setViewportSize(size);
  await page.emulateMedia({ colorScheme: dark ? 'dark' : 'light' });
  await page.evaluate(size => document.documentElement.style.setProperty('font-size', size), textSize);
  // Cards glide to their new places, and the map gets other colours.
  await page.waitForTimeout(dark ? 1000 : 400);
}

async function hold(x: number, y: number): Promise<void> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.waitForTimeout(900);
  await page.mouse.up();
}

it(
  'asks for the location, waits for it, and shows a new driver around',
  async () => {
    await shoot('permission', 'locationOff');
    await browser.context.grantPermissions(['geolocation']);
    await shoot('noFix', 'waitingForGps');

    await see({ fromWifi: true, accuracyM: 90 });
    await shoot('tourInvite', 'tourInviteTitle');
    await button('tourShowMe').click();
    await shoot('tourStatus', 'tourStatusTitle');
    await text('sApprox').click();
    await shoot('tourStatusTried', 'tourStatusTried');
    await button('tourNext').click();
    await shoot('tourDot', 'tourDotTitle');
    await button('tourNext').click();
    await hold(0.72 * PHONE.width, 0.34 * PHONE.height);
    await shoot('tourHold', 'tourHoldTried');
    await button('tourNext').click();
    await shoot('tourFollow', 'tourFollowTitle');
    await button('tourNext').click();
    await button('tourNext').click();
    await shoot('tourMore', 'tourMoreTitle');
    await button('tourDone').click();
    await shoot('lessonsInvite', 'lessonsInviteAfterTour');
    await button('notNow').click();
  },
  LONG_MS,
);

it(
  'lets the driver place the car, choose a region, and promise to follow a route',
  async () => {
    await shoot('placeOffer', 'placeOffer');
    await button('placeOffer').click();
    await shoot('placing', 'placeTitle');
    await button('placeHere').click();
    await page.mouse.click(250, 300);
    await shoot('heading', 'placeHeadingConfirm');
    await button('placeConfirm').click();
    await text('srcManual').click();
    await shoot('manual', 'manualChip');
    await page.evaluate(() => phone.wait(16 * 60_000));
    await shoot('manualQuestion', 'manualQuestion');
    await button('poseNo').click();

    await see({ at: WEST });
    await shoot('region', 'regionOutsideTitle');
    await see({ at: START });
    await text('regionOutsideTitle').waitFor({ state: 'hidden' });

    await page.evaluate(() => __getRuntime!().setDevSettings({ phoneOnly: true }));
    await hold(250, 420);
    await shoot('pin', 'routeHere');
    await button('routeHere').click();
    await shoot('heldRoute', 'noAdapterRouteTitle');
    await page.evaluate(() => __getRuntime!().setDevSettings({ phoneOnly: false }));
    await button('noAdapterRouteAgree').click();
    await button('stopGuidance').click();
  },
  LONG_MS,
);

it(
  'goes along on a drive through jamming, and asks after the car when it is back',
  async () => {
    await see({ fromWifi: false, accuracyM: 6 });
    await page.evaluate(destination => {
      const { routes, setDevSettings } = __getRuntime!();
      setDevSettings({ showEmulators: true, outageButton: true });
      routes.start(destination);
    }, DESTINATION);
    await page.waitForFunction(() => __getRuntime!().routes.getSnapshot()?.plan);
    await page.evaluate(() => phone.drive(__getRuntime!().routes.getSnapshot()!.plan!.coordinates));
    await hold(200, 500);
    await button('addAsStop').click();
    await shoot('undo', 'tripUndoStop');
    await button('undo').click();

    await connect();
    await shoot('camera', 'cameraIn');
    await page.evaluate(cafe => __getRuntime!().routes.addStop(cafe), CAFE);
    await shoot('passedStop', 'stopBehind', ['light', 'tight']);
    await driven(600);
    await page.evaluate(() => __getRuntime!().routes.addStop({ ...phone.view!.at, name: 'АЗС «ОККО»' }));
    await shoot('atStop', 'stopGoOn');
    await see({ spoofedM: 4000 });
    await shoot('untrusted', 'showGhost');
    await button('showGhost').click();
    await shoot('ghost', 'backToMe');
    await button('cutGps').click();
    await shoot('outage', 'simOutage');

    await engineOff();
    const parkedAt = await page.evaluate(() => phone.view!.at);
    await page.reload();
    await page.waitForFunction(() => globalThis.__getRuntime);
    await page.getByText(TAGLINE).waitFor({ state: 'hidden' });
    await page.evaluate(() => {
      // The adapter was in another car meanwhile.
      const { memory } = __getRuntime!().link as unknown as { memory: LinkMemory };
      memory.patchAdapter('emulator:genuine', { protocolNumber: 3 });
    });
    await connect();
    await shoot('protocol', 'obdFindingProtocol', ['light']);
    await page.waitForFunction(() => __getRuntime!().position.getSnapshot()?.source === 'dr');
    await see({ at: { ...parkedAt, lat: parkedAt.lat + 0.004 }, fromWifi: true, accuracyM: 20 });
    await shoot('poseQuestion', 'poseQuestion');
    expect(browser.errors).toEqual([]);
  },
  LONG_MS,
);

interface Connecting {
  deps: { createTransport(...car: unknown[]): object };
}

/**
 * Its car drives for a minute, stands, drives again and is switched off. It doesn't take to the route, where it would
 * withhold the satellites.
 */
function connect(): Promise<void> {
  return page.evaluate(() => {
    const { link } = __getRuntime!();
    const { deps } = (link as unknown as { connecting: Connecting }).connecting;
    const { createTransport } = deps;
    deps.createTransport = (...car) => Object.assign(createTransport(...car), { makeRoadDrive: () => null });
    link.startDiscovery();
    void link.connect('emulator:genuine');
  });
}
