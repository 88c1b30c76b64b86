import { expect, test } from 'vitest';
import type { CatalogRegion, MapCatalog } from '../../services/offline-map/catalog';
import type { InstalledMaps } from '../../services/offline-map/installedMaps';
import type { ShownPosition } from '../../services/position/shownPosition';
import { advise, regionCheckPoint } from './regionAdvice';

type Box = CatalogRegion['bounds'];
const ring = ([west, south, east, north]: Box): [number, number][] => [
  [west, south],
  [east, south],
  [east, north],
  [west, north],
  [west, south],
];
const region = (id: string, bounds: Box, more: Partial<CatalogRegion> = {}) =>
  ({ region: id, bounds, size: 120_400_000, ...more }) as CatalogRegion;

// An active region in the west, whose shape leaves out the south of its box but has an island there.
const WEST = region('west', [30, 46, 31, 48]);
const SHAPE = [ring([30, 47, 31, 48]), ring([30, 46, 30.1, 46.1])];
const EAST = region('east', [31, 46, 33, 48]);
const TOWN = region('town', [31.5, 46.5, 31.6, 46.6], { graph: { size: 30_000_000 } as never });
const LAND = region('land', [22, 44, 40, 52]);

const maps = (...regions: CatalogRegion[]) =>
  ({ active: 'west', regions: Object.fromEntries(regions.map(each => [each.region, each])) }) as never;
const catalogOf = (...regions: CatalogRegion[]) => ({ regions }) as MapCatalog;
const SHAPED = catalogOf({ ...WEST, outline: SHAPE });

const km = (count: number) => count / 111.195;
const at = (lat: number, lon: number, accuracyM = 10) =>
  ({ lat, lon, accuracyM, trust: 'NO_FIX' }) as ShownPosition;

test.each<[string, ShownPosition, InstalledMaps, MapCatalog | null, string | undefined]>([
  ['inside', at(47.5, 30.5), maps(WEST), null, 'inside'],
  ['in the box of a region without a shape', at(46.5, 30.5), maps(WEST), null, 'inside'],
  ['outside the shape that the catalog knows', at(46.5, 30.5), maps(WEST), SHAPED, 'outside'],
  ['on its island', at(46.05, 30.05), maps(WEST), SHAPED, 'inside'],
  ['800 m beyond the edge', at(47 - km(0.8), 30.5), maps(WEST), SHAPED, 'inside'],
  ['1.2 km beyond', at(47 - km(1.2), 30.5), maps(WEST), SHAPED, 'outside'],
  ['1.2 km beyond, to 3 km', at(47 - km(1.2), 30.5, 3000), maps(WEST), SHAPED, 'inside'],
  ['far off, but who knows', at(40, 30, 6000), maps(WEST), null, undefined],
  ['far off, says a false fix', { ...at(40, 30), trust: 'UNTRUSTED' }, maps(WEST), null, undefined],
  ['in two others', at(46.55, 31.55), maps(WEST, EAST, TOWN), catalogOf(LAND), 'switch town'],
  ['in two to download', at(46.55, 31.55), maps(WEST), catalogOf(LAND, TOWN), 'download town 150400000'],
])('a car %s', (_, position, installed, catalog, expected) => {
  const advice = advise(installed, catalog, regionCheckPoint(position));
  const target = advice && 'region' in advice ? [advice.region.region] : [];
  const size = advice?.kind === 'download' ? [advice.region.size] : [];
  expect(advice ? [advice.kind, ...target, ...size].join(' ') : undefined).toBe(expected);
});
