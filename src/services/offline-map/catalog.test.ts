import { describe, expect, it } from 'vitest';
import * as http from '../../platform/http.memory';
import { fetchCatalog } from './catalog';
import { startApp } from './testing/app';
import { contents, makeRelease, ORIGIN } from './testing/mapServer';

const RELEASE = await makeRelease(contents('2026-01-01', { odesa: { tiles: 'tiles', graph: 'roads' } }));

// biome-ignore lint/suspicious/noExplicitAny: lies come in any type
type Lie = (catalog: any) => unknown;

describe('a catalog that lies changes nothing', () => {
  const region =
    (change: object): Lie =>
    catalog =>
      Object.assign(catalog.regions[0], change);
  const common =
    (change: object): Lie =>
    catalog =>
      Object.assign(catalog.common[0], change);
  const lies: Record<string, Lie> = {
    'a region that leads out of the folder': region({ region: '../../trips' }),
    'a region named like what every object has': region({ region: '__proto__' }),
    'a region that is no text': region({ region: ['odesa'] }),
    'a path that leads out': common({ path: 'fonts/../../installed.json' }),
    'a path that leads out once it is decoded': common({ path: 'fonts/%2e%2E/%2e./installed.json' }),
    'a path with an escaped slash': common({ path: '..%2finstalled.json' }),
    'a path from the root': common({ path: '/etc/passwd' }),
    'a path in Windows style': common({ path: '..\\installed.json' }),
    'a path with a broken escape': common({ path: '%zz' }),
    'a checksum that leads out': region({ md5: '../../../' }),
    'a checksum in capitals': region({ md5: 'A'.repeat(32) }),
    'a negative size': region({ size: -5_000_000_000 }),
    'a size beyond counting': common({ size: 1e300 }),
    'a size in text': region({ graph: { asset: 'a', size: '5', md5: 'a'.repeat(32) } }),
    'a box of too few numbers': region({ bounds: [30, 46] }),
    'a region that is null': catalog => {
      catalog.regions[0] = null;
    },
    'no list of common files': catalog => delete catalog.common,
  };

  it.each(Object.entries(lies))('%s', async (_name, lie) => {
    const app = startApp();
    const catalog = structuredClone(RELEASE.catalog);
    lie(catalog);
    app.publish({ ...RELEASE, catalog });
    expect(await app.maps.loadCatalog()).toBeNull();
    const { catalogError, catalogTooNew } = app.maps.getMapPacks();
    expect([catalogError, catalogTooNew]).toEqual([expect.stringContaining('map catalog'), false]);
    await app.maps.downloadRegion('odesa');
    expect(app.files.list(app.files.documentsUri)).toEqual([]);
  });

  it('a size larger than the disk', async () => {
    const app = startApp();
    app.files.fake.setFreeBytes(10e9);
    const catalog = structuredClone(RELEASE.catalog);
    catalog.regions[0].size = Number.MAX_SAFE_INTEGER;
    app.publish({ ...RELEASE, catalog });
    await app.maps.loadCatalog();
    await app.maps.downloadRegion('odesa');
    expect(app.maps.getMapPacks().downloadError).toContain('Not enough free space');
    expect(app.files.list(app.files.documentsUri)).toEqual([]);
  });
});

describe('loading the catalog', () => {
  const latest = `${ORIGIN}/maps/latest.json`;
  const index = `${ORIGIN}/maps/2026-01-01/index.json`;
  const answers = (latestAnswer: unknown, indexAnswer: unknown = RELEASE.catalog) => ({
    [latest]: latestAnswer,
    [index]: indexAnswer,
  });
  const current = { osm_date: '2026-01-01' };

  it.each([
    ['no release yet', answers(404), 'No map release published yet'],
    ['no regions', answers(current, { ...RELEASE.catalog, regions: [] }), 'No map release published yet'],
    ['a broken server', answers(500), 'Map catalog: HTTP 500'],
    ['a date with a time', answers({ osm_date: '2026-01-01T00:00' }), 'Map catalog: no current release'],
    ['no catalog', answers(current, 404), 'index.json: HTTP 404'],
    ['a newer format', answers(current, { format: 3 }), 'Unsupported map catalog format 3'],
    [
      'an endless catalog',
      answers(current, 'x'.repeat(5e7)),
      `an answer of more than 50000000 bytes: ${index}`,
    ],
    ['a format in text', answers(current, { format: '2' }), 'Unsupported map catalog format 2'],
  ])('says what is wrong with %s, and keeps the last one', async (_name, served, message) => {
    const { maps, http, publish } = startApp();
    publish(RELEASE);
    const before = await maps.loadCatalog();
    http.fake.serve(({ url }) => {
      const answer = (served as Record<string, unknown>)[url];
      return typeof answer === 'number'
        ? { status: answer, body: '' }
        : { status: 200, body: JSON.stringify(answer) };
    });
    expect(await maps.loadCatalog()).toBeNull();
    expect(maps.getMapPacks()).toMatchObject({
      catalog: before,
      catalogError: message,
      catalogTooNew: message.startsWith('Unsupported'),
      catalogLoading: false,
    });
  });

  it('asks the server itself, once for two callers at a time', async () => {
    const { maps, http, publish } = startApp();
    publish(RELEASE);
    const [first, second] = await Promise.all([maps.loadCatalog(), maps.loadCatalog()]);
    expect([first?.osm_date, second]).toEqual(['2026-01-01', null]);
    const headers = { 'cache-control': 'no-cache' };
    expect(http.fake.calls).toMatchObject([
      { url: latest, headers },
      { url: index, headers },
    ]);
  });
});

it('asks nobody in a build without a map server', async () => {
  http.fake.reset();
  await expect(fetchCatalog(null)).rejects.toThrow('No map source in this build (UPDATES_ORIGIN)');
  expect(http.fake.calls).toEqual([]);
});
