/*
 * Cuts an update of one region short at many moments and checks that a usable map is there right
 * after each cut and that the update still comes to its end. The first beforeEach installs the
 * older release and keeps a snapshot of the device, from which the tests start. While the newer
 * release comes in, beforeFileCalls lets a test take further snapshots or spoil the disk or the
 * network in the middle of the work. goOn then starts a new app from such a snapshot, finishes the
 * update and compares the result with the newer catalog.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { Rng } from '../../nav/mapmatch/particles/rng';
import { type App, type Kept, startApp, until } from './testing/app';
import { contents, makeRelease, ORIGIN, type Release } from './testing/mapServer';

/** Large enough to be fetched alone, in pieces. */
const LARGE = 4_100_000;
/** The app starts again for every moment at which it was ended. */
const LONG_MS = 120_000;

let older: Release;
let newer: Release;
/** The device with the older release installed. */
let installed: Kept;

beforeAll(async () => {
  older = await makeRelease(
    contents('2026-01-01', { odesa: { tiles: 'old tiles', graph: 'old graph', search: 'old search' } }),
  );
  // The tiles differ from the old ones in length, so their size alone tells which release they are
  // of.
  newer = await makeRelease(
    contents('2026-02-02', { odesa: { tiles: LARGE, graph: 'new graph', search: 'new search' } }),
  );
});
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The first test installs the older release under the fake timers set above; the others reuse
  // its snapshot.
  if (installed) return;
  const app = startApp();
  await begin(app, older);
  await until(() => !app.maps.getMapPacks().download);
  installed = app.keep();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

async function begin(app: App, release: Release): Promise<void> {
  app.publish(release);
  await app.maps.loadCatalog();
  // Not awaited: begin returns with the download still running, and the callers wait for its end
  // or cut it short.
  void app.maps.downloadRegion('odesa');
}

/** Whether the driver has a whole region to use, with every file of one release or the other. */
function expectUsableRegion({ maps, files }: App, when: string): void {
  const { installed } = maps.getMapPacks();
  const style = maps.readActiveStyle(installed) as { tiles: string } | null;
  const found = {
    tiles: style && files.sizeOf(style.tiles.replace('pmtiles://', '')),
    graph: files.readText(maps.activeGraphFile(installed)?.file ?? 'file:///none'),
    search: files.readText(maps.activeSearchFile(installed)?.file ?? 'file:///none'),
    world: maps.readActiveWorld(installed) !== null,
  };
  // Each file may be of either release by itself, so new tiles beside an old graph pass. Without a
  // style, tiles is null and matches neither size.
  expect(found, when).toEqual({
    tiles: expect.toBeOneOf(['old tiles'.length, LARGE]),
    graph: expect.toBeOneOf(['old graph', 'new graph']),
    search: expect.toBeOneOf(['old search', 'new search']),
    world: true,
  });
}

/** Calls back before every file operation of the app. */
function beforeFileCalls(app: App, run: (operation: string, call: number) => void): void {
  let call = 0;
  // Shadows push on the array in which the fake logs its calls, so run may still change the disk
  // before the operation happens. The calls are no longer stored, and a second use on the same app
  // replaces the first.
  app.files.fake.calls.push = ([operation]) => {
    call += 1;
    run(operation, call);
    return call;
  };
}

/** Starts the app again after an update was cut short, and lets the update come to its end. */
async function goOn(kept: Kept, when: string): Promise<void> {
  const app = startApp({ kept });
  expectUsableRegion(app, `${when}, right after the restart`);
  app.publish(newer);
  const { maps } = app;
  const shown = () => maps.getMapPacks().download;
  // Only a download whose check ended the app waits for the driver; the others must go on by
  // themselves.
  if (shown()?.checkEnded) void maps.resumeDownload();
  await until(() => !shown());
  // An app that ended before the download was stored, or after it had failed, has nothing to go on
  // with, so the update is asked for anew.
  if (maps.regionNeedsUpdate(maps.getMapPacks().installed, await maps.loadCatalog(), 'odesa')) {
    void maps.downloadRegion('odesa');
    await until(() => !shown());
  }
  const { installed, catalog, downloadError } = maps.getMapPacks();
  expect(downloadError, when).toBeNull();
  expect(maps.installedRelease(installed, 'odesa'), when).toBe(maps.releaseFingerprint(catalog!, 'odesa'));
  expectUsableRegion(app, when);
  // Three stands for tiles, graph and search: no part, staging file or old tiles may be left over.
  expect(Object.keys(app.mapFiles()), when).toHaveLength(newer.catalog.common.length + 3);
}

it('survives the end of the app at any moment', { timeout: LONG_MS }, async () => {
  const app = startApp({ kept: installed });
  const moments = new Map<string, Kept>();
  const rng = new Rng(8);
  beforeFileCalls(app, (operation, call) => {
    // Every moment of the install, where files change places, and some of the rest.
    const { installing } = JSON.parse(app.keyValue.getText('map-download-job') ?? 'null') ?? {};
    if (installing || rng.index(8) === 0) moments.set(`${operation}, file call ${call}`, app.keep());
  });
  app.maps.subscribeMapPacks(() => {
    const { phase, bytes } = app.maps.getMapPacks().download ?? {};
    // Without a download bytes is undefined and both comparisons are false, so only the draw of
    // one in eight remains.
    const isAmidTiles = bytes! > 10_000 && bytes! < LARGE;
    if (isAmidTiles || rng.index(8) === 0) moments.set(`${phase} with ${bytes} bytes`, app.keep());
  });
  await begin(app, newer);
  await until(() => !app.maps.getMapPacks().download);
  // Keeps the loop below from passing just because hardly any moment was caught.
  expect(moments.size).toBeGreaterThan(30);
  for (const [moment, kept] of moments) await goOn(kept, moment);
});

it('survives a power cut, after which files and settings may be of different moments', async () => {
  const app = startApp({ kept: installed });
  // A start writes through to the disk what was there before.
  app.files.fake.restart();
  const rng = new Rng(5);
  const pick = (below: number) => rng.index(below);
  const texts = [app.keep().texts];
  const moments = new Map<string, Kept>();
  beforeFileCalls(app, (operation, call) => {
    texts.push(app.keep().texts);
    // texts grows by one entry at each file call, and the settings may lag up to five entries
    // behind the files. With two entries pick(2) gives 0 or 1: the newest texts or those from the
    // start.
    const older = texts.at(-1 - pick(Math.min(6, texts.length)))!;
    if (pick(4) === 0) moments.set(`${operation}, file call ${call}`, { ...app.keep(pick), texts: older });
  });
  await begin(app, newer);
  await until(() => !app.maps.getMapPacks().download);
  expect(moments.size).toBeGreaterThan(10);
  for (const [moment, kept] of moments) await goOn(kept, moment);
});

it('never takes an old file for a new one that got lost during the install', async () => {
  const app = startApp({ kept: installed });
  let kept: Kept | undefined;
  app.maps.onMapDownloadStep(step => {
    if (step === 'install') kept = app.keep();
  });
  await begin(app, newer);
  await until(() => kept !== undefined);
  // Under the final name there is now only the old graph. An install that took the absent part for
  // one already moved would record the old roads as new ones.
  kept!.files.delete('/documents/maps/odesa.graph.bin.part');

  const later = startApp({ kept });
  void later.maps.resumeDownload();
  await until(() => !later.maps.getMapPacks().download);
  expect(later.maps.getMapPacks().downloadError).toBe('odesa.graph.bin: checksum mismatch');
  expectUsableRegion(later, 'after the failure');
  await goOn(later.keep(), 'after the failure');
});

/** Each breaks an update at a moment that the seed picks. */
const FAULTS: Record<string, (app: App, rng: Rng) => void> = {
  'a disk that is full at some moment': (app, rng) => {
    // Somewhere from the 3rd to the 67th file call; after that 0 to 49 bytes are free.
    const moment = 3 + rng.index(65);
    beforeFileCalls(app, (_, call) => call === moment && app.files.fake.setFreeBytes(rng.index(50)));
  },
  'a disk that fills up during the download': (app, rng) => {
    let isChecked = false;
    beforeFileCalls(app, operation => {
      // Takes effect at the first operation after the free space was asked for: the check has
      // passed, and then at most 4,099,999 bytes are left.
      if (isChecked) app.files.fake.setFreeBytes(rng.index(LARGE));
      isChecked = operation === 'freeBytes';
    });
  },
  'a lost network': (app, rng) => {
    const moment = 3 + rng.index(18);
    beforeFileCalls(app, (_, call) => call === moment && app.downloads.fake.reset());
  },
  'a connection that breaks off': (app, rng) => {
    // newer is read when the fault is set, because it has no value yet while this table is built.
    const { osm_date } = newer.catalog;
    const tiles = newer.files['odesa.pmtiles'];
    const url = `${ORIGIN}/maps/${osm_date}/odesa.pmtiles`;
    app.downloads.fake.serve(url, tiles, { cutAfter: rng.index(LARGE) });
  },
};

it.each(Object.keys(FAULTS).flatMap(fault => [1, 2, 3, 4].map(seed => ({ fault, seed }))))(
  'survives $fault, seed $seed',
  async ({ fault, seed }) => {
    const app = startApp({ kept: installed });
    app.publish(newer);
    await app.maps.loadCatalog();
    FAULTS[fault](app, new Rng(seed));
    void app.maps.downloadRegion('odesa');
    // A fault may pause the update, end it with an error or, if its moment does not come, let it
    // finish. The last two leave no download, hence undefined.
    await until(() => ['paused', undefined].includes(app.maps.getMapPacks().download?.phase));
    expectUsableRegion(app, 'before the restart');
    await goOn(app.keep(), fault);
  },
);
