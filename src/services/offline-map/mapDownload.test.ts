/*
 * Drives map downloads from the first request to the installed region against a fake server, disk,
 * network and app state, and disturbs them at chosen points. withCatalog starts the app with a
 * release published and its catalog loaded; a test then mostly starts a download without awaiting
 * it and lets until run on to the phase that it wants to look at or disturb. To play a restart,
 * the result of app.keep goes to a second withCatalog, whose app has a request log of its own. The
 * offsets in that log show what was fetched again and what was kept.
 */
import { createHash } from 'node:crypto';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DownloadNetworkKind } from './downloadNetwork';
import { type App, type Kept, startApp, until } from './testing/app';
import { contents, makeRelease, ORIGIN, type Release } from './testing/mapServer';

/**
 * The size of the tiles: too large for the batches of small files, so they get a request of their
 * own that can be cut and resumed at a byte.
 */
const LARGE = 4_100_000;
const TILES = `${ORIGIN}/maps/2026-01-01/odesa.pmtiles`;

let release: Release;

beforeAll(async () => {
  release = await makeRelease(contents('2026-01-01', { odesa: { tiles: LARGE, graph: 'roads' } }));
});
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** The app with the release's catalog loaded. */
async function withCatalog({ kept, offers = release }: { kept?: Kept; offers?: Release } = {}) {
  const app = startApp({ kept });
  app.publish(offers);
  await app.maps.loadCatalog();
  const reports: string[] = [];
  // Added after the start, yet the test of a check that ended the app expects its report here, so
  // a failure found at the start has to reach a later listener as well.
  app.maps.onMapDownloadFailed((error, { file }) => reports.push(`${file}: ${error.message}`));
  return { ...app, reports, shown: () => app.maps.getMapPacks().download };
}

/** A network that the test switches. */
function follow({ maps }: App, first: DownloadNetworkKind) {
  let kind = first;
  const listeners = new Set<(kind: DownloadNetworkKind) => void>();
  maps.setDownloadNetwork({
    current: async () => kind,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
  return (next: DownloadNetworkKind) => {
    kind = next;
    for (const listener of listeners) listener(kind);
  };
}

/** Lets the tiles arrive up to this byte and then holds the connection. */
function holdTiles({ downloads }: App, cutAfter: number): void {
  downloads.fake.serve(TILES, release.files['odesa.pmtiles'], { cutAfter, hangs: true });
}

/**
 * The common files come before the tiles and the graph after them, so with n bytes of tiles the
 * progress is n plus the sizes of all common files.
 */
const inTiles = (bytes: number) => bytes + release.catalog.common.reduce((sum, { size }) => sum + size, 0);

it('brings a region, six small files at a time and the large one alone', async () => {
  const { maps, downloads, shown, files, mapFiles } = await withCatalog();
  const steps: string[] = [];
  maps.onMapDownloadStep(step => steps.push(step.replace(/\d+ ms/, 'some ms')));
  const together: number[] = [];
  // Notes at each change of state how many requests have been made. Nine common files give 6 and
  // then 9, the tiles make it 10 and the graph 11.
  maps.subscribeMapPacks(() => together.push(downloads.fake.calls.length));

  // Not in the catalog, so nothing starts and the next call finds the way free.
  void maps.downloadRegion('atlantis');
  void maps.downloadRegion('odesa');
  // Comes while odesa is under way and changes nothing: auto stays false below.
  void maps.downloadRegion('odesa', { auto: true });
  expect(shown()).toMatchObject({ region: 'odesa', phase: 'downloading', bytes: 0, auto: false });
  await until(() => !shown());

  expect([...new Set(together)]).toEqual([0, 6, 9, 10, 11]);
  expect(steps).toEqual([
    expect.stringMatching(/^small files: \d+ bytes$/),
    `odesa.pmtiles: ${LARGE} bytes`,
    'checked odesa.pmtiles in some ms',
    'small files: 5 bytes',
    'install',
    'installed odesa',
  ]);
  const { installed, catalog } = maps.getMapPacks();
  // The name holds the first eight digits of the md5, so other tiles get another name and can lie
  // beside those in use. The graph keeps one fixed name.
  const tiles = `odesa.${release.catalog.regions[0].md5.slice(0, 8)}.pmtiles`;
  expect(mapFiles()).toMatchObject({
    [tiles]: LARGE,
    'odesa.graph.bin': 'roads',
    'common/glyphs/Noto Sans/256.pbf': '2026-01-01 256',
  });
  expect(maps.readActiveStyle(installed)).toEqual({
    release: '2026-01-01',
    sprite: `${files.documentsUri}/maps/common/sprite`,
    tiles: `pmtiles://${files.documentsUri}/maps/${tiles}`,
  });
  expect(maps.regionNeedsUpdate(installed, catalog, 'odesa')).toBe(false);
});

const smallFile = `${ORIGIN}/maps/2026-01-01/common.style.json`;

it('takes no more of an endless answer than the catalog announced', async () => {
  const { maps, downloads, shown, mapFiles } = await withCatalog();
  for (const url of [TILES, smallFile]) {
    const content = release.files[url.split('/').at(-1)!];
    const endless = new Uint8Array(content.length + 1e6);
    endless.set(content);
    // 20,000 bytes too many arrive and then the connection stays open. The app itself has to stop
    // at the announced size; waiting for the end would last for ever.
    downloads.fake.serve(url, endless, {
      cutAfter: content.length + 20_000,
      hangs: true,
      isEndless: true,
    });
  }
  void maps.downloadRegion('odesa');
  await until(() => !shown());
  expect(maps.getMapPacks().downloadError).toBeNull();
  expect(Object.values(mapFiles())).toContain(LARGE);
});

describe('a fault', () => {
  // The byte at which each request for the tiles began: 0 is a fresh start, a higher number goes
  // on behind a kept part.
  const tilesRequests = ({ downloads }: App) =>
    downloads.fake.calls.filter(({ url }) => url === TILES).map(({ from }) => from);

  // The first three show in the answer itself. The last has the right length, so only the checksum
  // can tell it apart.
  it.each<[string, (app: App) => void, string]>([
    ['a large file that is gone', app => app.downloads.fake.serve(TILES, '', { status: 410 }), 'HTTP 410'],
    ['a missing small file', app => app.downloads.fake.serve(smallFile, '', { status: 404 }), 'HTTP 404'],
    [
      'a file of another size',
      app => app.downloads.fake.serve(TILES, 'short'),
      `the server has another file now: 5 bytes, expected ${LARGE}: ${TILES}`,
    ],
    [
      'other bytes',
      app => app.downloads.fake.serve(TILES, new Uint8Array(LARGE)),
      'odesa.pmtiles: checksum mismatch',
    ],
  ])('ends the download and leaves nothing behind: %s', async (_name, spoil, message) => {
    const app = await withCatalog();
    spoil(app);
    void app.maps.downloadRegion('odesa');
    await until(() => !app.shown());
    expect(app.maps.getMapPacks().downloadError).toBe(message);
    expect(app.reports).toEqual([expect.stringContaining(message)]);
    // Files that had arrived whole are removed too, as no download is left to use them.
    expect(app.mapFiles()).toEqual({});
  });

  it.each([
    ['common.staging/style.json', 'lost'],
    ['odesa.pmtiles.part', 'changed'],
  ])('of the disk costs only the file that it hit: %s is %s', async (name, what) => {
    const app = await withCatalog();
    const { files, maps } = app;
    const file = `${files.documentsUri}/maps/${name}`;
    const stop = maps.subscribeMapPacks(() => {
      if (app.shown()?.phase !== 'verifying') return;
      // Unsubscribes before the change, which must happen only once; otherwise the copy fetched as
      // a replacement would be hit as well.
      stop();
      if (what === 'lost') files.remove(file);
      else files.writeText(file, 'x'.repeat(LARGE));
    });
    void maps.downloadRegion('odesa');
    await until(() => !app.shown());
    expect(maps.getMapPacks()).toMatchObject({ downloadError: null, installed: { active: 'odesa' } });
    // A lost style leaves the tiles at their one request. Changed tiles, of the same length but
    // with a wrong checksum, are fetched a second time.
    expect(tilesRequests(app)).toHaveLength(what === 'lost' ? 1 : 2);
    expect(app.reports).toHaveLength(1);
  });

  it('a disk that turns out full ends it with the same words as one that is known to be', async () => {
    const app = await withCatalog();
    const { setFreeBytes } = app.files.fake;
    setFreeBytes(100);
    await app.maps.downloadRegion('odesa');
    const { downloadError } = app.maps.getMapPacks();
    setFreeBytes(1e10);
    void app.maps.downloadRegion('odesa');
    // The check runs within the call above and has already passed with 1e10 bytes. Now 4.1 MB of
    // tiles no longer fit, and the download fails on the way.
    setFreeBytes(1_000_000);
    await until(() => !app.shown());
    expect(app.maps.getMapPacks()).toMatchObject({ downloadError, downloadErrorKind: 'space' });
    expect(downloadError).toBe('Not enough free space: 305 MB needed');
    expect(app.mapFiles()).toEqual({});
  });

  it('of the connection to a small file is tried again at once, twice', async () => {
    const app = await withCatalog();
    app.downloads.fake.serve(smallFile, release.files['common.style.json'], { cutAfter: 1 });
    void app.maps.downloadRegion('odesa');
    await until(() => app.shown()?.phase === 'paused');
    expect(app.shown()).toMatchObject({ interrupted: true });
    // One request and two repeats; then the download pauses.
    expect(app.downloads.fake.calls.filter(({ url }) => url === smallFile)).toHaveLength(3);
  });

  const LOG_IN = '<html>Welcome to our hotel!</html>';

  it.each([
    ['a log-in page', { type: 'text/html' }],
    ['one that tells no length', { type: 'text/html; charset=utf-8', isEndless: true }],
  ])('of a network that answers for every server costs nothing that arrived: %s', async (_, page) => {
    const app = await withCatalog();
    const tiles = release.files['odesa.pmtiles'];
    app.downloads.fake.serve(TILES, tiles, { cutAfter: 2_000_000 });
    void app.maps.downloadRegion('odesa');
    await until(() => app.shown()?.phase === 'paused');
    app.downloads.fake.serve(TILES, LOG_IN, { status: 200, ...page });
    // The download tries again by itself and gets the page with status 200, which must not end up
    // behind the 2,000,000 bytes.
    await until(() => tilesRequests(app).length > 1 && app.shown()?.phase === 'paused');
    expect(app.shown()).toMatchObject({ interrupted: true, bytes: inTiles(2_000_000) });
    app.downloads.fake.serve(TILES, tiles);
    await until(() => !app.shown());
    expect(app.maps.getMapPacks()).toMatchObject({ downloadError: null, installed: { active: 'odesa' } });
  });

  it('of such a network ends no download that the driver pauses just then', async () => {
    const app = await withCatalog();
    app.downloads.fake.serve(smallFile, LOG_IN, { type: 'text/html' });
    void app.maps.downloadRegion('odesa');
    // Pauses while requests are out whose answers will look like a broken network. The driver's
    // pause must win, or the download would go on by itself.
    app.maps.pauseDownload();
    await until(() => app.shown()?.phase !== 'downloading');
    expect(app.shown()).toMatchObject({ phase: 'paused' });
    expect(app.shown()).not.toHaveProperty('interrupted');
  });

  it('of the connection costs a few seconds as long as more arrives each time', async () => {
    const app = await withCatalog();
    app.downloads.fake.serve(TILES, release.files['odesa.pmtiles'], { cutAfter: 600_000 });
    void app.maps.downloadRegion('odesa');
    await until(() => app.shown()?.phase === 'paused');
    expect(app.shown()).toMatchObject({ interrupted: true, bytes: inTiles(600_000) });
    // Leaves room for about five seconds at each of the six breaks. Waits that grow, as they do
    // for a failing server, would go beyond it.
    await until(() => !app.shown(), 40_000);
    // Seven requests: six full pieces of 600,000 reach 3,600,000, and the last one brings the
    // remaining 500,000.
    expect(tilesRequests(app)).toEqual([0, 1, 2, 3, 4, 5, 6].map(part => part * 600_000));
    // Six breaks, but one report: the same trouble is not told again while the download goes on.
    expect(app.reports).toHaveLength(1);
    expect(app.maps.getMapPacks().installed.active).toBe('odesa');
  });

  it.each([403, 429, 500, 502, 503])(
    'of the server (%i) is waited for and costs nothing that arrived',
    async status => {
      const app = await withCatalog();
      const tiles = release.files['odesa.pmtiles'];
      app.downloads.fake.serve(TILES, tiles, { cutAfter: 1_000_000 });
      void app.maps.downloadRegion('odesa');
      await until(() => app.shown()?.phase === 'paused');
      app.downloads.fake.serve(TILES, tiles, { status });
      // The wait grows from 5 seconds to half an hour and stays there. Each round looks 200 ms
      // before the end, when nothing may have been asked yet, and then expects a request within
      // the next second.
      for (const seconds of [5, 30, 120, 600, 1800, 1800]) {
        const before = tilesRequests(app).length;
        await vi.advanceTimersByTimeAsync(seconds * 1000 - 200);
        expect(tilesRequests(app)).toHaveLength(before);
        await until(() => tilesRequests(app).length > before && app.shown()?.phase === 'paused', 1000);
        expect(app.shown()).toMatchObject({ serverFails: true, bytes: inTiles(1_000_000) });
      }
      app.downloads.fake.serve(TILES, tiles);
      app.appState.fake.set('background');
      // Coming back to the front tries at once instead of sitting out another half hour.
      app.appState.fake.set('active');
      await until(() => !app.shown(), 1000);
      // Once from 0, then seven times from 1,000,000: six refused and the last one served.
      expect(tilesRequests(app)).toEqual([0, ...Array(7).fill(1_000_000)]);
      expect(app.maps.getMapPacks().installed.active).toBe('odesa');
    },
  );
});

describe('a map that changes on the server while half of it is here', () => {
  // Reverses the tiles, so date, address and size stay the same and only the md5 in the catalog
  // tells the two apart.
  const replaced = (release: Release): Release => {
    const tiles = release.files['odesa.pmtiles'].toReversed();
    const [region] = release.catalog.regions;
    return {
      catalog: {
        ...release.catalog,
        regions: [{ ...region, md5: createHash('md5').update(tiles).digest('hex') }],
      },
      files: { ...release.files, 'odesa.pmtiles': tiles },
    };
  };

  async function withHalf() {
    const app = await withCatalog();
    const tiles = release.files['odesa.pmtiles'];
    // The first app stops at 2,000,000 bytes of version a. The second one finds the same bytes on
    // its server, but under version b.
    app.downloads.fake.serve(TILES, tiles, { cutAfter: 2_000_000, version: '"a"' });
    void app.maps.downloadRegion('odesa');
    await until(() => app.shown()?.phase === 'paused');
    const later = await withCatalog({ kept: app.keep() });
    later.downloads.fake.serve(TILES, tiles, { version: '"b"' });
    return later;
  }
  const tilesAsked = ({ downloads }: App) =>
    downloads.fake.calls.filter(({ url }) => url.endsWith('.pmtiles')).map(({ from }) => from);

  it('comes in its new form, none of it behind the old beginning', async () => {
    const app = await withHalf();
    const next = replaced(release);
    app.publish(next);
    app.downloads.fake.serve(TILES, next.files['odesa.pmtiles'], { version: '"b"' });
    await until(() => !app.shown());
    expect(app.maps.getMapPacks()).toMatchObject({
      downloadError: null,
      installed: { regions: { odesa: { md5: next.catalog.regions[0].md5 } } },
    });
    // The request behind the old 2,000,000 bytes meets another version. The new md5 shows that the
    // part is of no use, so the tiles start again at 0.
    expect(tilesAsked(app)).toEqual([2_000_000, 0]);
  });

  it.each([
    ['the server says so', { status: 404 }],
    ['an object store forbids it', { status: 403 }],
    ['an object store calls it a bad request', { status: 400 }],
    ['the server answers with the start page', { status: 200, type: 'text/html' }],
  ])('comes from the next release when the old one is gone: %s', async (_, answer) => {
    const app = await withHalf();
    app.downloads.fake.serve(TILES, '', answer);
    // Leaves the app without a catalog to look up, so it cannot learn of a newer release. Until it
    // does, the part that arrived has to stay.
    app.http.fake.reset();
    await until(() => tilesAsked(app).length > 1 && app.shown()?.phase === 'paused');
    expect(app.shown()).toMatchObject({ interrupted: true, bytes: inTiles(2_000_000) });

    app.publish(await makeRelease(contents('2026-02-02', { odesa: { tiles: LARGE, graph: 'roads' } })));
    await until(() => !app.shown());
    expect(app.maps.getMapPacks()).toMatchObject({
      downloadError: null,
      installed: { regions: { odesa: { osm_date: '2026-02-02' } } },
    });
  });

  it.each<[string, object, (app: App, network: (kind: DownloadNetworkKind) => void) => void]>([
    ['the driver pauses', { interrupted: undefined }, ({ maps }) => maps.pauseDownload()],
    ['the Wi-Fi is lost', { interrupted: true, wifi: true }, (_, network) => network('metered')],
  ])('waits when %s while the app looks for the newer one', async (_, reason, happen) => {
    const app = await withCatalog();
    const network = follow(app, 'unmetered');
    app.downloads.fake.serve(TILES, '', { status: 404 });
    let answer: (latest: { status: number; body: string }) => void = () => {};
    // Holds the request for the catalog open until the test calls answer, so that the pause or the
    // loss of Wi-Fi falls into the time of the lookup.
    app.http.fake.serve(
      () =>
        new Promise(resolve => {
          answer = resolve;
        }),
    );
    void app.maps.downloadRegion('odesa', { auto: true });
    await until(() => app.maps.getMapPacks().catalogLoading);
    happen(app, network);
    const next = await makeRelease(contents('2026-02-02', { odesa: { tiles: LARGE, graph: 'roads' } }));
    app.publish(next);
    answer({ status: 200, body: JSON.stringify(next.catalog) });
    await vi.advanceTimersByTimeAsync(100_000);
    // toMatchObject wants a key to exist even if undefined is expected for it. The spread supplies
    // interrupted for the driver's pause, which does not have it.
    expect({ interrupted: undefined, ...app.shown() }).toMatchObject({ phase: 'paused', ...reason });
    network('unmetered');
    // Needed for the driver's pause, which no change of network ends.
    void app.maps.resumeDownload();
    await until(() => !app.shown());
    expect(app.maps.getMapPacks().installed.regions.odesa.osm_date).toBe('2026-02-02');
  });

  it('waits for Wi-Fi with the newer one when an automatic download fails its check without', async () => {
    const app = await withCatalog();
    const network = follow(app, 'unmetered');
    const next = await makeRelease(contents('2026-02-02', { odesa: { tiles: LARGE, graph: 'roads' } }));
    // Right length, wrong bytes: the trouble shows only in the check, when the network has become
    // metered.
    app.downloads.fake.serve(TILES, new Uint8Array(LARGE));
    void app.maps.downloadRegion('odesa', { auto: true });
    await until(() => app.shown()?.phase === 'verifying');
    network('metered');
    app.publish(next);
    // From here on the log holds only what is requested over the metered network, and that must be
    // nothing for 100 seconds.
    app.downloads.fake.calls.length = 0;
    await until(() => app.shown()?.phase !== 'verifying');
    await vi.advanceTimersByTimeAsync(100_000);
    expect(app.downloads.fake.calls).toEqual([]);
    expect(app.shown()).toMatchObject({ phase: 'paused', wifi: true });
    network('unmetered');
    await until(() => !app.shown());
    expect(app.maps.getMapPacks().installed.regions.odesa.osm_date).toBe('2026-02-02');
  });

  it('goes on where it was when only the name of its version is another', async () => {
    const app = await withHalf();
    await until(() => !app.shown());
    expect(app.maps.getMapPacks()).toMatchObject({ downloadError: null, installed: { active: 'odesa' } });
    // Both start at 2,000,000: the first meets the other version name, the catalog still gives the
    // same md5, and the second continues the part.
    expect(tilesAsked(app)).toEqual([2_000_000, 2_000_000]);
  });
});

it.each([
  [0, null],
  [1, 'Not enough free space: 305 MB needed'],
])('starts only with 300 MB to spare: %i bytes too few', async (missing, message) => {
  const { maps, files, shown } = await withCatalog();
  const planned = maps.plannedBytes(maps.getMapPacks().catalog!, 'odesa');
  // With missing 0 the space is exactly the plan plus 300,000,000 and suffices; one byte fewer is
  // refused. The need of about 304.1 MB is told as 305, rounded up.
  files.fake.setFreeBytes(planned + 300_000_000 - missing);
  void maps.downloadRegion('odesa');
  expect(maps.getMapPacks().downloadError).toBe(message);
  expect(shown() === null).toBe(message !== null);
});

it('begins anew where an older release left parts of the same names', async () => {
  // There are files but no stored download. Nothing says which release they belong to, so even the
  // part with the right name is no beginning to go on from.
  const kept: Kept = { files: new Map(), texts: new Map() };
  for (const name of ['odesa.pmtiles.part', 'lviv.graph.bin.part', 'common.staging/old.json']) {
    kept.files.set(`/documents/maps/${name}`, new Uint8Array(1000));
  }
  const { maps, shown, mapFiles } = await withCatalog({ kept });
  void maps.downloadRegion('odesa');
  await until(() => !shown());
  expect(maps.getMapPacks().downloadError).toBeNull();
  // The common files plus tiles and graph; the leftovers of lviv and of the staging folder are
  // gone.
  expect(Object.keys(mapFiles())).toHaveLength(release.catalog.common.length + 2);
});

describe('a pause', () => {
  it('of the driver holds through a lost connection, a network change and a restart', async () => {
    const app = await withCatalog();
    const setNetwork = follow(app, 'unmetered');
    app.downloads.fake.reset();
    void app.maps.downloadRegion('odesa');
    app.maps.pauseDownload();
    await until(() => app.shown()?.phase === 'paused');
    // A returning network resumes an interrupted download. This pause does not carry that mark, so
    // it must outlast the change.
    setNetwork('none');
    setNetwork('unmetered');
    await vi.advanceTimersByTimeAsync(200_000);
    expect(app.shown()).not.toHaveProperty('interrupted');

    const later = await withCatalog({ kept: app.keep() });
    await vi.advanceTimersByTimeAsync(200_000);
    expect(later.shown()).toMatchObject({ phase: 'paused', region: 'odesa' });
    expect(later.shown()).not.toHaveProperty('interrupted');
    void later.maps.resumeDownload();
    await until(() => !later.shown());
    expect(later.maps.getMapPacks().installed.active).toBe('odesa');
  });

  it.each([
    { end: 'the app ends', safe: 2_000_000 },
    { end: 'the phone loses its power', safe: 1_500_000 },
  ])('keeps what arrived of a large file when $end', async ({ safe }) => {
    const app = await withCatalog();
    holdTiles(app, 2_000_000);
    void app.maps.downloadRegion('odesa');
    await until(() => app.files.sizeOf(`${app.files.documentsUri}/maps/odesa.pmtiles.part`) === 2_000_000);
    app.maps.pauseDownload();
    await until(() => app.shown()?.phase === 'paused');
    const kept = app.keep();
    const part = '/documents/maps/odesa.pmtiles.part';
    // Shortens the part as a power cut may, while the settings are still those of 2,000,000 bytes.
    // The progress below has to follow the file.
    kept.files.set(part, kept.files.get(part)!.subarray(0, safe));
    const later = await withCatalog({ kept });
    expect(later.shown()?.bytes).toBe(inTiles(safe));
    void later.maps.resumeDownload();
    void later.maps.resumeDownload();
    await until(() => !later.shown());
    // One request for the rest of the tiles and one for the graph: the second resume started
    // nothing, and the common files were kept.
    expect(later.downloads.fake.calls.map(({ from }) => from)).toEqual([safe, 0]);
    expect(later.maps.getMapPacks().downloadError).toBeNull();
  });

  it('for want of a network ends with the network, however short the gap was', async () => {
    const app = await withCatalog();
    const setNetwork = follow(app, 'unmetered');
    void app.maps.downloadRegion('odesa');
    await until(() => app.downloads.fake.calls.length === 6);
    setNetwork('none');
    setNetwork('unmetered');
    await until(() => !app.shown());

    const large = await withCatalog();
    const setLargeNetwork = follow(large, 'unmetered');
    holdTiles(large, 2_000_000);
    void large.maps.downloadRegion('odesa');
    await until(() => (large.shown()?.bytes ?? 0) > 10_000);
    setLargeNetwork('none');
    // The held connection sends nothing more and does not end, so the pause has to come from the
    // news of the network, within a second.
    await until(() => large.shown()?.phase === 'paused', 1000);
    expect(large.shown()).toMatchObject({ interrupted: true });
    large.publish(release);
    // Metered is enough, because the driver began this download; an automatic one would wait for
    // Wi-Fi.
    setLargeNetwork('metered');
    await until(() => !large.shown());
  });

  it('of an automatic download lasts until the network costs nothing or the driver wants it', async () => {
    const app = await withCatalog();
    const setNetwork = follow(app, 'unmetered');
    holdTiles(app, 2_000_000);
    void app.maps.downloadRegion('odesa', { auto: true });
    await until(() => (app.shown()?.bytes ?? 0) > 10_000);
    // Two rounds, since going on by itself must not turn the download into one that may use a
    // metered network.
    for (const _ of ['at first', 'after it went on by itself']) {
      setNetwork('metered');
      await until(() => app.shown()?.phase === 'paused', 1000);
      expect(app.shown()).toMatchObject({ interrupted: true, wifi: true });
      setNetwork('unmetered');
      expect(app.shown()?.phase).toBe('downloading');
    }
    setNetwork('metered');
    await until(() => app.shown()?.phase === 'paused', 1000);

    // The driver accepts the metered network. From now on a further metered signal does not stop
    // the download, and the loss of the network below pauses it without the wifi mark.
    void app.maps.resumeDownload();
    await until(() => app.shown()?.phase === 'downloading');
    setNetwork('metered');
    app.publish(release);
    await vi.advanceTimersByTimeAsync(100);
    expect(app.shown()?.phase).toBe('downloading');
    setNetwork('none');
    await until(() => app.shown()?.phase === 'paused');
    expect(app.shown()).not.toHaveProperty('wifi');
    setNetwork('metered');
    await until(() => !app.shown());
  });
});

/** Lets installs pass only when the test says so. */
function gate({ maps }: App) {
  const listeners = new Set<() => void>();
  let open = false;
  maps.setInstallGate({
    allowed: () => open,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
  return (next: boolean) => {
    open = next;
    // Goes through a copy, because a listener may unsubscribe or add another while it runs, and a
    // Set would also visit those added during the loop.
    for (const listener of [...listeners]) listener();
  };
}

describe('while driving', () => {
  it('an automatic download waits with the install, and a cancelled one never gets there', async () => {
    const app = await withCatalog();
    const steps: string[] = [];
    app.maps.onMapDownloadStep(step => steps.push(step));
    const setOpen = gate(app);
    void app.maps.downloadRegion('odesa', { auto: true });
    await until(() => app.shown()?.phase === 'waiting');
    // The gate opens only later, and the steps at the end show a single install, so the cancelled
    // download left nothing waiting there.
    app.maps.cancelDownload();
    expect(app.mapFiles()).toEqual({});

    void app.maps.downloadRegion('odesa', { auto: true });
    await until(() => app.shown()?.phase === 'waiting');
    expect(app.maps.getMapPacks().installed.active).toBeNull();
    setOpen(true);
    await until(() => !app.shown());
    expect(app.maps.getMapPacks().installed.active).toBe('odesa');
    expect(steps.filter(step => step.startsWith('install'))).toEqual(['install', 'installed odesa']);
  });

  it('another region becomes active only after the drive, unless the driver chose one', async () => {
    const regions = { odesa: { tiles: 'a' }, lviv: { tiles: 'b' }, kyiv: { tiles: 'c' } };
    const app = await withCatalog({ offers: await makeRelease(contents('2026-01-01', regions)) });
    const setOpen = gate(app);
    const active = () => app.maps.getMapPacks().installed.active;
    const install = async (region: string) => {
      void app.maps.downloadRegion(region);
      await until(() => !app.shown());
    };
    await install('odesa');
    // A download that the driver asked for is installed even with the gate closed. odesa becomes
    // active at once, since no usable region was active before.
    expect(active()).toBe('odesa');
    await install('lviv');
    // lviv is new while odesa is in use, so activateWhenAllowed waits at the gate; opening it
    // makes the switch.
    expect(active()).toBe('odesa');
    setOpen(true);
    expect(active()).toBe('lviv');

    setOpen(false);
    await install('kyiv');
    // setActiveRegion drops the waiting change to kyiv, so the gate that opens next has nobody
    // left to tell.
    app.maps.setActiveRegion('odesa');
    setOpen(true);
    expect(active()).toBe('odesa');
  });
});

// All valid JSON, but no usable download, up to one that names a region and has an empty entry
// among its files. Each must count as no download.
it.each(['{"a":1}', '[]', '"v2"', '{"region":{"region":"odesa"},"files":[{}],"index":0}'])(
  'a stored download like %s does not keep the next one from coming',
  async job => {
    const app = await withCatalog({
      kept: { files: new Map(), texts: new Map([['map-download-job', job]]) },
    });
    expect(app.shown()).toBeNull();
    void app.maps.downloadRegion('odesa');
    await until(() => !app.shown());
    expect(app.maps.getMapPacks().installed.active).toBe('odesa');
  },
);

it('lets a cancelled download touch nothing of the next one', async () => {
  const app = await withCatalog();
  holdTiles(app, 2_000_000);
  void app.maps.downloadRegion('odesa');
  await until(() => (app.shown()?.bytes ?? 0) > 10_000);
  // The connection of this download still hangs. Its end must not pause or fail the second one,
  // which would show as a further phase in seen.
  app.maps.cancelDownload();
  app.publish(release);
  void app.maps.downloadRegion('odesa');
  const seen = new Set<string | undefined>();
  app.maps.subscribeMapPacks(() => seen.add(app.shown()?.phase));
  await until(() => !app.shown());
  expect([...seen]).toEqual(['downloading', 'verifying', undefined]);
  expect(app.maps.getMapPacks().installed.active).toBe('odesa');
});

it.each([
  {
    inFront: true,
    shown: { checkEnded: true },
    reports: ['odesa.pmtiles: The app ended while checking the map: odesa.pmtiles'],
  },
  { inFront: false, shown: { interrupted: true }, reports: [] },
])(
  'tells a check that ended the app from one in the background: $inFront',
  async ({ inFront, shown, reports }) => {
    const app = await withCatalog();
    let kept: Kept | undefined;
    app.maps.onMapDownloadStep(step => {
      // The step that names the tiles first comes just before their check; the one after it begins
      // with another word and is passed over.
      if (!step.startsWith('odesa.pmtiles')) return;
      // Set before the snapshot, so that the restarted app can tell that the check ran in the
      // background.
      if (!inFront) app.appState.fake.set('background');
      kept = app.keep();
    });
    void app.maps.downloadRegion('odesa');
    await until(() => kept !== undefined);

    const later = await withCatalog({ kept });
    expect(later.shown()).toMatchObject({ phase: 'paused', ...shown });
    expect(later.reports).toEqual(reports);
    // The background case goes on by itself after about five seconds: still paused at 4, under way
    // by 6. The other waits for the driver, as a check that ended the app once could do so again.
    await vi.advanceTimersByTimeAsync(4000);
    expect(later.shown()?.phase).toBe('paused');
    await vi.advanceTimersByTimeAsync(2000);
    if (inFront) void later.maps.resumeDownload();
    await until(() => !later.shown());
    // All files had arrived before the check, so going on asks the server for nothing.
    expect(later.downloads.fake.calls).toEqual([]);
    expect(later.maps.getMapPacks().installed.active).toBe('odesa');
  },
);
