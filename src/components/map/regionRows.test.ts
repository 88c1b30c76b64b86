import { expect, it } from 'vitest';
import type { MapPacksState } from '../../services/offline-map/mapPackStore';
import { CATALOG_FRESH_MS, isCatalogStale, regionRows } from './regionRows';

const region = (key: string, uk: string, size: number) => ({
  region: key,
  name: { uk, en: key },
  size,
  osm_date: '2026-01-01',
  graph: { size: 1, md5: '' },
});

it('lists what is on offer and what is installed, the whole country first', () => {
  const offered = [
    region('volyn', 'Волинь', 10),
    region('crimea', 'Крим', 20),
    region('ukraine', 'Україна', 90),
  ];
  const old = { 'old-town': region('old-town', 'Ічня', 5), crimea: region('crimea', 'Крим', 19) };
  const state = {
    catalog: { regions: offered },
    installed: { regions: old, active: 'crimea', common: null },
    download: null,
  } as unknown as MapPacksState;
  const told = (change: Partial<MapPacksState> = {}) =>
    regionRows({ ...state, ...change }, 'uk').map(row => {
      const words = Object.entries(row).flatMap(([name, value]) => (value === true ? [name.slice(2)] : []));
      return [row.name, row.bytes, ...words].join(' ');
    });
  expect(told()).toEqual([
    'Україна 91 Downloadable',
    'Волинь 11 Downloadable',
    'Ічня 6 Installed',
    'Крим 21 Installed Active',
  ]);
  const download = { region: 'volyn' } as MapPacksState['download'];
  expect(told({ download }).slice(0, 2)).toEqual(['Україна 91', 'Волинь 11 Downloading']);
});

it.each([
  ['just loaded', 0, false],
  ['just loaded, with the clock set back by a second since', -1000, false],
  ['old', CATALOG_FRESH_MS + 1, true],
  ['loaded while the clock was a year ahead', -31_536_000_000, true],
])('takes a list of maps for what it is: %s', (_, ageMs, isStale) => {
  const catalog = { regions: [] } as unknown as MapPacksState['catalog'];
  expect(isCatalogStale({ catalog, catalogAt: 1e12 }, 1e12 + ageMs)).toBe(isStale);
});
