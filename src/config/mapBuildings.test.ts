/*
 * Checks that the raised building layer is dropped and the flat one loses its upper zoom limit,
 * while other layers stay whole.
 */
import { expect, test } from 'vitest';
import { withFlatBuildings } from './mapBuildings';

test('flat buildings take the place of the raised ones', () => {
  const building = { source: 'map', 'source-layer': 'building' };
  const outline = { id: 'outline', type: 'line', ...building, maxzoom: 15 };
  // Also a fill with a maxzoom, so its source layer alone keeps it from being changed.
  const road = { id: 'road', type: 'fill', 'source-layer': 'transportation', maxzoom: 15 };
  const style = {
    layers: [
      { id: 'building', type: 'fill', ...building, minzoom: 13, maxzoom: 15 },
      outline,
      road,
      { id: 'building-3d', type: 'fill-extrusion', ...building, minzoom: 15 },
    ],
  };
  expect(withFlatBuildings(style).layers).toEqual([
    { id: 'building', type: 'fill', ...building, minzoom: 13 },
    outline,
    road,
  ]);
});
