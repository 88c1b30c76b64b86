import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { VectorTile } from '@mapbox/vector-tile';
import type { Feature, Position } from 'geojson';
import { PbfReader } from 'pbf';
import { PMTiles } from 'pmtiles';
import { afterAll, expect, test } from 'vitest';
import { rad } from '../../src/nav/geo/angle';
import { DEMO_SOURCE } from '../demo';
import { inArea } from '../osm/areas';
import { readRegion } from '../regionData';
import { writeTiles } from './writeTiles';

const folder = mkdtempSync(join(tmpdir(), 'tiles-'));
afterAll(() => rmSync(folder, { recursive: true }));

const { extract, box } = readRegion(DEMO_SOURCE);
const file = join(folder, 'demo.pmtiles');
writeTiles(extract, box, file);
const bytes = readFileSync(file);
const archive = new PMTiles({
  getKey: () => 'demo',
  getBytes: async (offset, length) => ({
    data: new Uint8Array(bytes.subarray(offset, offset + length)).buffer,
  }),
});

/** The features of a layer in the tile round a place. */
async function featuresAt([lon, lat]: Position, zoom: number, layer: string): Promise<Feature[]> {
  const side = 2 ** zoom;
  const x = Math.floor(((lon + 180) / 360) * side);
  const y = Math.floor((0.5 - Math.asinh(Math.tan(rad(lat))) / (2 * Math.PI)) * side);
  const tile = new VectorTile(new PbfReader(new Uint8Array((await archive.getZxy(zoom, x, y))!.data)));
  const found = tile.layers[layer];
  return Array.from({ length: found?.length ?? 0 }, (_, i) => found.feature(i).toGeoJSON(x, y, zoom));
}

function covers({ geometry }: Feature, at: Position): boolean {
  if (geometry.type === 'Polygon') return inArea(at as never, [geometry.coordinates] as never);
  return geometry.type === 'MultiPolygon' && inArea(at as never, geometry.coordinates as never);
}

const POND: Position = [30.7556, 46.44236];
const ISLAND: Position = [30.75447, 46.44604];

test('the pond in the park has water and its islands have none', async () => {
  const water = await featuresAt(POND, 14, 'water');
  expect(water.some(area => covers(area, POND))).toBe(true);
  expect(water.some(area => covers(area, ISLAND))).toBe(false);
});

test('a driver sees more streets the closer he looks, and their names in both languages', async () => {
  const classes = async (zoom: number) =>
    new Set((await featuresAt(POND, zoom, 'transportation')).map(({ properties }) => properties!.class));
  expect([...(await classes(9))].sort()).toEqual(['primary', 'secondary']);
  expect(await classes(12)).toContain('minor');
  expect(await classes(12)).not.toContain('path');
  expect(await classes(14)).toContain('path');
  const names = (await featuresAt(POND, 14, 'transportation_name')).map(({ properties }) => properties);
  expect(names).toContainEqual(
    expect.objectContaining({ name: 'Шевченка проспект', 'name:en': 'Shevchenka Avenue' }),
  );
});

test('the same map data gives the same bytes', () => {
  const again = join(folder, 'again.pmtiles');
  writeTiles(extract, box, again);
  expect(readFileSync(again).equals(bytes)).toBe(true);
});
