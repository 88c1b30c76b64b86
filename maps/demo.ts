import { join } from 'node:path';
import {
  buildGraphFile,
  buildSearchFile,
  type RegionData,
  type RegionSource,
  readRegion,
} from './regionData';

const DATA = join(import.meta.dirname, 'data');

/** A few streets of Odesa that lie in the project, for `npm start`, tests and benchmarks. */
export const DEMO_SOURCE: RegionSource = {
  extract: join(DATA, 'odesa-park-peremohy.osm.pbf'),
  extra: join(DATA, 'odesa-park-peremohy.extra.json'),
  date: '2016-06-30',
};

export const DEMO_ID = 'odesa-demo';
export const DEMO_NAME = { uk: 'Одеса, парк Перемоги', en: 'Odesa, Park Peremohy' };

let data: RegionData | undefined;

/** The road-graph file of the demo region, built in memory. */
export function demoGraph(): Uint8Array {
  data ??= readRegion(DEMO_SOURCE);
  return buildGraphFile(data).bytes;
}

/** The search file of the demo region, built in memory. */
export function demoSearch(): Uint8Array {
  data ??= readRegion(DEMO_SOURCE);
  return buildSearchFile(data).bytes;
}
