import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { fake as appNotice } from '../../platform/modules/appNotice.memory';
import { updates } from '../../platform/updates';
import { holdForUpdater, releaseUpdaterHold } from '../../vehicle/adapters/firmware';
import { type Kept, until } from '../offline-map/testing/app';
import { contents, makeRelease, type Release } from '../offline-map/testing/mapServer';
import { idleDriver } from './testing/idleDriver';
import { newBuild, startUpdatesApp } from './testing/updatesApp';

const HOUR_MS = 3_600_000;

let maps: Record<'old' | 'new', Release>;

beforeAll(async () => {
  maps = {
    old: await makeRelease(
      contents('2026-01-01', { odesa: { tiles: 'PMTiles, old', graph: 'no roads', search: 'no houses' } }),
    ),
    new: await makeRelease(contents('2026-02-01', { odesa: { tiles: 'newer' } })),
  };
});
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** The app with all that its update center needs; the car stands. */
function startCenter({ kept, metered = false }: { kept?: Kept; metered?: boolean } = {}) {
  const app = startUpdatesApp({ kept });
  if (metered) app.network.set({ type: 'cellular' });
  const notices: string[] = [];
  appNotice.set({
    showUpdateNotice: (...[, , , link]) => notices.push(link) > 0,
    cancelUpdateNotice: () => void notices.push('cancelled'),
  });
  const activity = idleDriver();
  return { ...app, notices, activity, start: () => app.center.startUpdateCenter(activity) };
}

test('each newer build is announced once, and the notice goes when there is none', async () => {
  const { center, announce, notices, permissions, start, state } = startCenter();
  announce((await newBuild()).record);
  start();
  await vi.advanceTimersByTimeAsync(4999);
  expect(state().lastCheck).toBeNull();
  await until(() => state().lastCheck !== null);
  expect(state().found.native?.build).toBe(121);
  expect(center.waitingUpdateInfo()).toEqual({ upd_build: '121 2025-03-14', upd_js: '' });
  await center.checkForUpdates('manual');
  announce((await newBuild({ build: 122, date: undefined })).record);
  await center.checkForUpdates('manual');
  expect(center.waitingUpdateInfo().upd_build).toBe('122');
  announce(null);
  await center.checkForUpdates('manual');
  expect(notices).toEqual(['vurov://more/update', 'vurov://more/update', 'cancelled']);
  expect(permissions.requests).toEqual(['notifications']);
});

test('the first thing that went wrong is told, and a check on the way costs no money', async () => {
  const { center, announce, appState, network, http, script, start, state } = startCenter();
  start();
  await until(() => state().lastCheck !== null);
  announce({}, 500);
  script.offer({ updateId: 'next', message: null });
  await center.checkForUpdates('manual');
  expect(state()).toMatchObject({ checking: false, checkError: 'Latest build: HTTP 500' });
  expect(script.calls).toEqual(['check', 'fetch']);
  expect(state().found.js).toBe('next');

  const { lastCheck } = state();
  const asked = http.fake.calls.length;
  const comeBack = async (afterMs: number) => {
    appState.fake.set('background');
    await vi.advanceTimersByTimeAsync(afterMs);
    appState.fake.set('active');
    await until(() => !state().checking);
  };
  await comeBack(HOUR_MS / 4);
  network.set({ type: 'cellular' });
  await comeBack(HOUR_MS);
  expect([state().lastCheck, http.fake.calls.length]).toEqual([lastCheck, asked]);
  network.set({ type: 'wifi' });
  await comeBack(0);
  expect(state().lastCheck).toBeGreaterThan(lastCheck!);
});

test('what went wrong with a check by hand right after the start stays to be read', async () => {
  const { center, announce, start, state } = startCenter();
  announce(null);
  vi.spyOn(updates, 'check').mockRejectedValueOnce(new Error('a log-in page answers'));
  start();
  await center.checkForUpdates('manual');
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => !state().checking);
  expect(state().checkError).toBe('a log-in page answers');
});

test('a server that never answers is given up while the driver still looks, and may be asked again', async () => {
  const { center, announce, http, state } = startCenter();
  http.fake.serve(() => new Promise(() => {}));
  const check = center.checkForUpdates('manual');
  await vi.advanceTimersByTimeAsync(16_000);
  await check;
  expect(state()).toMatchObject({ checking: false, checkErrorKind: 'timeout' });
  announce(null);
  await center.checkForUpdates('manual');
  // Nothing of the first check is still under way.
  expect(state().checkError).toBe('No map release published yet');
});

/** An app that has the old map of Odesa. */
async function withOldMap(): Promise<Kept> {
  const app = startUpdatesApp();
  app.publish(maps.old);
  await app.maps.loadCatalog();
  void app.maps.downloadRegion('odesa');
  await until(() => app.maps.getMapPacks().installed.active === 'odesa');
  return app.keep();
}

test('a newer map is remembered without a network, and comes when it costs nothing and nobody drives', async () => {
  const first = startCenter({ kept: await withOldMap(), metered: true });
  first.publish(maps.new);
  first.start();
  await first.center.checkForUpdates('manual');
  expect(first.state().found).toMatchObject({ map: { osmDate: '2026-02-01' }, mapAction: 'dot' });

  const { center, publish, network, activity, start, state, ...app } = startCenter({
    kept: first.keep(),
    metered: true,
  });
  start();
  center.map.refreshMap();
  const { map } = state().found;
  expect(map).toEqual(first.state().found.map);
  center.map.skipMap(map!.release);
  expect(state().found.mapAction).toBe('none');
  center.map.skipMap('another');

  publish(maps.new);
  activity.recorder.set({ state: 'recording' });
  network.set({ type: 'wifi' });
  const { getMapPacks } = app.maps;
  await until(() => getMapPacks().download?.phase === 'waiting');
  expect(state().found).toMatchObject({ map: null, mapAction: 'none' });
  activity.routes.set({});
  activity.recorder.set({ state: 'lingering' });
  // Another destination: the old route ends before the new one begins.
  activity.routes.set(null);
  activity.routes.set({});
  await vi.advanceTimersByTimeAsync(1000);
  expect(getMapPacks().download?.phase).toBe('waiting');
  activity.routes.set(null);
  await until(() => !getMapPacks().download);
  expect(getMapPacks().installed.regions.odesa.osm_date).toBe('2026-02-01');
  expect(state().found.map).toBeNull();
});

/** What a power cut or a failing disk leaves of a file. */
const zeros = (whole: Uint8Array) => new Uint8Array(whole.length);
const cut = (whole: Uint8Array) => whole.slice(0, -1);
const oneBlock = (whole: Uint8Array) => whole.with(-2, 0);

test.each([
  ['roads that cannot be opened', /odesa.graph.bin/, zeros, 'start'],
  ['tiles that are none', /pmtiles/, zeros, 'start'],
  ['tiles that lack their end', /pmtiles/, cut, 'start'],
  ['a style that nothing is drawn with', /style.json/, cut, 'start'],
  ['damage that shows only as missing houses', /odesa.search.bin/, oneBlock, 'look by hand'],
  ['damage that shows only as missing cameras', /cameras.json/, oneBlock, 'look by hand'],
])('a broken map is brought anew: %s', async (_, name, breaks, found) => {
  const kept = await withOldMap();
  const file = [...kept.files.keys()].find(path => name.test(path))!;
  const installed = kept.files.get(file)!;
  kept.files.set(file, breaks(installed));
  const { center, publish, start, offlineMaps, maps: packs, keep } = startCenter({ kept });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  publish(maps.old);
  // The driver once didn't want this very release.
  center.map.skipMap(packs.releaseFingerprint((await packs.loadCatalog())!, 'odesa')!);
  offlineMaps.roadGraph.current();
  start();
  await vi.advanceTimersByTimeAsync(10_000);
  if (found === 'look by hand') await center.checkForUpdates('manual');
  await until(() => keep().files.get(file)?.join() === installed.join());
  await until(() => !packs.getMapPacks().download);
  const { catalog } = packs.getMapPacks();
  expect(packs.regionNeedsUpdate(packs.getMapPacks().installed, catalog, 'odesa')).toBe(false);
});

test('a damaged map stays on a full phone, also for the next start', async () => {
  const kept = await withOldMap();
  const file = [...kept.files.keys()].find(path => path.endsWith('pmtiles'))!;
  kept.files.set(file, oneBlock(kept.files.get(file)!));
  const { files, offlineMaps, keep } = startCenter({ kept });
  // For another name of the file, but not for the record of maps.
  files.fake.setFreeBytes(200);
  await expect(offlineMaps.broken.checkAll()).rejects.toMatchObject({ kind: 'space' });
  const { maps } = startCenter({ kept: keep() });
  expect(maps.readActiveStyle(maps.getMapPacks().installed)).not.toBeNull();
});

test('a file that the app cannot read stays when it is what was installed, and is not looked at again', async () => {
  const kept = await withOldMap();
  const file = '/documents/maps/odesa.graph.bin';
  const { publish, start, offlineMaps, downloads, keep } = startCenter({ kept });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  publish(maps.old);
  expect(offlineMaps.roadGraph.current()).toBeNull();
  start();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(downloads.fake.calls).toEqual([]);

  const next = startCenter({ kept: keep() });
  next.files.fake.calls.length = 0;
  expect(next.offlineMaps.roadGraph.current()).toBeNull();
  await vi.advanceTimersByTimeAsync(1000);
  expect(next.files.fake.calls).not.toContainEqual(['readFile', file]);
});

test('the app restarts into a new script when the last trip has ended and nobody looks', async () => {
  const { center, appState, activity, script, start } = startCenter();
  start();
  script.offer({ updateId: 'next', message: 'Better' });
  await center.checkForUpdates('manual');
  script.calls.length = 0;
  activity.recorder.set({ state: 'recording' });
  appState.fake.set('background');
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  activity.recorder.set({ state: 'lingering' });
  expect(script.calls).toEqual([]);
  // The adapter's maker brings it a new firmware, which the next run of the app would not know.
  holdForUpdater();
  activity.recorder.set({ state: 'idle' });
  expect(script.calls).toEqual([]);
  releaseUpdaterHold();
  activity.link.set({ link: 'idle' });
  expect(script.calls).toEqual(['reload']);
});

test('what is put off comes back after three days', async () => {
  const { center } = startCenter();
  center.snooze('store');
  await vi.advanceTimersByTimeAsync(73 * HOUR_MS);
  center.snooze('js:next');
  expect(center.getSnoozed()).toEqual({ 'js:next': Date.now() + 72 * HOUR_MS });
});
