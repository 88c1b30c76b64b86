/*
 * Installs small made-up releases into an app with a fake disk and fake downloads, and checks
 * which regions the installed record then holds, which one is active and which files belong to
 * them. The helper install publishes a release, loads its catalog and fetches the named regions
 * one after another, so a test can publish something newer and install again on the same app. The
 * last group takes another way in: it writes the record by hand before the app starts, to see what
 * a damaged, old or partly usable one still gives.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { makeFolder, writeText } from '../../platform/files.memory';
import { type InstalledMaps, packFile } from './installedMaps';
import { type App, startApp, until } from './testing/app';
import { contents, makeRelease, type Release } from './testing/mapServer';

const OLD = contents('2026-01-01', {
  odesa: { tiles: 'odesa', graph: 'odesa roads', search: 'odesa streets' },
  lviv: { tiles: 'lviv' },
  kyiv: { tiles: 'kyiv' },
});

/**
 * Waits for each region before asking for the next, so the order of the arguments becomes the
 * order of installed.regions and, with the gate open, the last new region ends up active.
 */
async function install(app: App, release: Release, ...regions: string[]): Promise<InstalledMaps> {
  app.publish(release);
  await app.maps.loadCatalog();
  for (const region of regions) {
    void app.maps.downloadRegion(region);
    await until(() => !app.maps.getMapPacks().download);
  }
  return app.maps.getMapPacks().installed;
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe('an update', () => {
  // Empties the log of requests as it reads it, so each call names only the files asked for since
  // the one before.
  const requested = ({ downloads }: App) =>
    downloads.fake.calls.splice(0).map(({ url }) => url.split('/').at(-1));

  it('fetches what changed, and keeps the rest', async () => {
    const app = startApp();
    const before = await install(app, await makeRelease(OLD), 'odesa', 'lviv');
    expect(before.active).toBe('lviv');
    requested(app);

    // The tiles stay equal, the graph differs and this release has no search file. Only the graph
    // is due, and the record keeps the date and md5 of its tiles as well as the search entry it
    // had.
    const roads = { ...OLD.regions, odesa: { tiles: 'odesa', graph: 'new roads' } };
    const newRoads = await makeRelease({ ...OLD, date: '2026-02-02', regions: roads });
    newRoads.catalog.regions[0].name = { uk: 'Нова', en: 'New' };
    const after = await install(app, newRoads, 'odesa');
    expect(requested(app)).toEqual(['odesa.graph.bin']);
    expect(after.active).toBe('lviv');
    // An update keeps the region's place. The order counts, because removeRegion hands the map to
    // the first key that is left.
    expect(Object.keys(after.regions)).toEqual(['odesa', 'lviv']);
    expect(after.regions.odesa).toMatchObject({
      name: { en: 'New' },
      osm_date: '2026-01-01',
      md5: before.regions.odesa.md5,
      search: before.regions.odesa.search,
    });
    expect(app.mapFiles()).toMatchObject({
      'odesa.graph.bin': 'new roads',
      'odesa.search.bin': 'odesa streets',
    });

    const tiles = { ...roads, odesa: { ...roads.odesa, tiles: 'new odesa' } };
    // One changed common file is enough to have the whole common set fetched again; with the tiles
    // that makes the number of common files plus one.
    const cameras = { ...OLD.common, 'cameras.json': 'new cameras' };
    const files = Object.keys(app.mapFiles());
    const newTiles = await makeRelease({ date: '2026-03-03', common: cameras, regions: tiles });
    expect(app.maps.plannedBytes({ ...newTiles.catalog, baseUrl: '' }, 'odesa')).toBeGreaterThan(100);
    await install(app, newTiles, 'odesa');
    expect(requested(app)).toHaveLength(Object.keys(cameras).length + 1);
    // The new tiles come under a name of their own, so an equal number of files shows that
    // removeOldTiles took the old ones away.
    expect(Object.keys(app.mapFiles())).toHaveLength(files.length);
    expect(app.mapFiles()['common/cameras.json']).toBe('new cameras');
    expect(app.maps.plannedBytes({ ...newTiles.catalog, baseUrl: '' }, 'odesa')).toBe(0);
  });

  it('is due when a file is lost, but not for a new order of the catalog', async () => {
    const app = startApp();
    const { maps } = app;
    await install(app, await makeRelease(OLD), 'lviv', 'odesa');
    const { installed, catalog } = maps.getMapPacks();
    const turned = { ...catalog!, common: catalog!.common.toReversed() };
    expect(maps.regionNeedsUpdate(installed, turned, 'odesa')).toBe(false);
    expect(maps.releaseFingerprint(turned, 'odesa')).toBe(maps.installedRelease(installed, 'odesa'));
    // Plain objects inherit a property of this name; a lookup that accepted inherited ones would
    // find a region here.
    expect(maps.regionNeedsUpdate(installed, turned, 'constructor')).toBe(false);
    // odesa came last and is active, so this removes its search file. The record still lists it,
    // and only a look at the disk can tell.
    app.files.remove(maps.activeSearchFile(installed)!.file);
    expect(maps.regionNeedsUpdate(installed, turned, 'odesa')).toBe(true);
    expect(maps.regionNeedsUpdate(installed, turned, 'lviv')).toBe(false);
  });
});

it('gives the map to the region installed first when the active one is removed', async () => {
  const app = startApp();
  const { maps } = app;
  await install(app, await makeRelease(OLD), 'lviv', 'kyiv', 'odesa');
  const active = () => maps.getMapPacks().installed.active;
  maps.setActiveRegion('odesa');
  maps.removeRegion('kyiv');
  expect(active()).toBe('odesa');
  maps.removeRegion('odesa');
  expect(active()).toBe('lviv');
  maps.setActiveRegion('odesa');
  expect(active()).toBe('lviv');
  maps.removeRegion('lviv');
  // With no region left and no download running, removeRegion takes the common files away too.
  expect(maps.getMapPacks().installed).toEqual({ common: null, regions: {}, active: null });
  expect(app.mapFiles()).toEqual({});
});

it('a full phone changes to another region and gets rid of one, too', async () => {
  const app = startApp();
  await install(app, await makeRelease(OLD), 'lviv', 'odesa');
  app.files.fake.setFreeBytes(-1_000_000);
  app.maps.setActiveRegion('lviv');
  // The choice holds at once, although the full disk cannot take the record.
  expect(app.maps.getMapPacks().installed.active).toBe('lviv');
  app.maps.removeRegion('odesa');
  app.maps.removeRegion('lviv');
  expect(app.maps.getMapPacks().installed.regions).toEqual({});
  app.files.fake.setFreeBytes(1_000_000);
  // With space again, two seconds are enough for the waiting record to reach the disk: the restart
  // below reads no regions from it.
  await vi.advanceTimersByTimeAsync(2000);
  expect(startApp({ kept: app.keep() }).maps.getMapPacks().installed.regions).toEqual({});
});

describe('the active files', () => {
  const start = (record: string, files: string[] = []) => {
    const before = () => {
      makeFolder(packFile('common'));
      writeText(packFile('installed.json'), record);
      for (const file of files) writeText(packFile(file), '{}');
    };
    return startApp({ before });
  };

  // Cut-off JSON, a bare null, an array, fields of a wrong type, an active region named like an
  // inherited property: each must read as nothing installed instead of stopping the start.
  it.each(['', '{"regions":{"ode', 'null', '[5]', '{"regions":null,"common":5}', '{"active":"constructor"}'])(
    'are none with the record %s',
    record => {
      const { maps } = start(record);
      const { installed } = maps.getMapPacks();
      expect(installed).toMatchObject({ common: null, regions: {} });
      const { readActiveStyle, activeGraphFile, activeSearchFile, activeCamerasFile, readActiveWorld } = maps;
      // Called below without maps in front, so these have to work without a this.
      const found = [readActiveStyle, activeGraphFile, activeSearchFile, activeCamerasFile, readActiveWorld];
      expect(found.map(find => find(installed))).toEqual([null, null, null, null, null]);
    },
  );

  it('are found with the record of an early version', () => {
    // The region's entry is empty and the common one has just a date. The tiles are still found
    // under their plain name, and the date serves as the key of the cameras.
    const record = { common: { osm_date: '2025-01-01' }, regions: { odesa: {} }, active: 'odesa' };
    const { maps } = start(JSON.stringify(record), [
      'common/style.json',
      'common/cameras.json',
      'odesa.pmtiles',
    ]);
    const { installed } = maps.getMapPacks();
    expect(maps.readActiveStyle(installed)).toEqual({});
    expect(maps.activeCamerasFile(installed)?.key).toBe('2025-01-01');
    expect(maps.activeGraphFile(installed)).toBeNull();
  });

  it('are those of every region whose record can be used, and none is lost by the next write', () => {
    const lviv = {
      region: 'lviv',
      name: { uk: 'Львів', en: 'Lviv' },
      bounds: [23, 49, 25, 50],
      size: 1,
      colour: 'red',
    };
    const graph = { size: 2, md5: 'x' };
    // lviv is whole, with an extra colour; odesa has two bounds instead of four; kyiv is no object
    // at all.
    const regions = { odesa: { bounds: [30, 46], graph }, kyiv: 5, lviv: { ...lviv, graph } };
    const app = start(JSON.stringify({ regions, active: 'lviv', theme: 'x' }), [
      'lviv.graph.bin',
      'odesa.graph.bin',
    ]);
    const graphOf = (region: string) => {
      app.maps.setActiveRegion(region);
      return app.maps.activeGraphFile(app.maps.getMapPacks().installed)?.key ?? null;
    };
    // Without its bounds nobody knows where the roads of a graph lie.
    expect(['lviv', 'odesa', 'kyiv'].map(graphOf)).toEqual(['lviv:x', null, null]);
    // This write puts the whole record on the disk again and must carry along odesa, lviv's colour
    // and the top-level theme. After the restart odesa, which had no name, is called by its id.
    app.maps.removeRegion('kyiv');
    const { maps } = startApp({ kept: app.keep() });
    expect(maps.getMapPacks().installed).toMatchObject({
      regions: { lviv: { ...lviv, graph }, odesa: { name: { uk: 'odesa' } } },
      theme: 'x',
    });
  });
});
