import { expect, test } from 'vitest';
import type { Box } from '../osm/extract';
import { withRoomForName } from './room';

const BOX: Box = [30, 46, 31, 47];

test.each<[where: string, at: [lon: number, lat: number], name: string | undefined, zoom: number]>([
  ['in the middle', [30.5, 46.5], 'Село', 8],
  ['near the western edge', [30.05, 46.5], 'Село', 10],
  ['near the northern edge, where half its height is enough', [30.5, 46.99], 'Село', 10],
  ['at the very edge, from the deepest tiles on', [30.9999, 46.5], 'Село', 14],
  ['at the very edge without a name', [30.9999, 46.5], undefined, 8],
])('a place %s', (_, coordinates, name, zoom) => {
  const place = { layer: 'place', properties: { name }, minZoom: 8 };
  expect(withRoomForName({ ...place, geometry: { type: 'Point', coordinates } }, BOX).minZoom).toBe(zoom);
});
