/*
 * Checks which regions the lesson picks, in what order, and when it falls back to its examples.
 */
import { expect, it } from 'vitest';
import type { MapCatalog } from '../../../services/offline-map/catalog';
import type { InstalledMaps } from '../../../services/offline-map/installedMaps';
import { lessonRegions } from './lessonRegions';

/**
 * The translator returns the key itself, so no real texts are needed.
 */
const words = { t: (key: string) => key, language: 'uk' } as const;
const region = (id: string, uk: string) => ({
  region: id,
  name: { uk, en: id },
  size: 5,
  graph: { size: 2 },
});

function known(installed: ReturnType<typeof region>[], offered: ReturnType<typeof region>[]) {
  const regions = Object.fromEntries(installed.map(one => [one.region, { ...one, osm_date: 'old' }]));
  return {
    installed: { active: null, regions } as unknown as InstalledMaps,
    catalog: { osm_date: 'new', regions: offered } as unknown as MapCatalog,
  };
}

it('lists the driver’s regions before those on offer, the whole country first', () => {
  const yours = [region('odesa', 'Одеська')];
  const offered = ['Яр', 'Їжа', 'Ім', 'Ґанок', 'Явір'].map((name, index) => region(`${index}`, name));
  const listed = (...others: ReturnType<typeof region>[]) =>
    lessonRegions(known(yours, [...yours, ...others, ...offered]), words);
  // Odesa is both installed and offered but is listed once. With the first four others it fills
  // the limit of five, so 'Явір' is cut before the Ukrainian sorting.
  expect(listed().map(({ name }) => name)).toEqual(['Ґанок', 'Ім', 'Їжа', 'Одеська', 'Яр']);
  // The size is 5 + 2, map and graph together, and the date is the catalog's because this region
  // is not installed.
  expect(listed(region('ukraine', 'Україна'))[0]).toEqual({
    id: 'ukraine',
    name: 'Україна',
    size: 7,
    osmDate: 'new',
  });
});

it('makes do with examples while one region is known', () => {
  const ids = lessonRegions(known([region('odesa', 'Одеська')], []), words).map(({ id }) => id);
  expect(ids).toEqual(['ukraine', 'kyiv', 'lviv', 'odesa']);
});
