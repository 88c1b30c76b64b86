/*
 * Places points at known distances from one car position and checks which of them show and how
 * strongly, when the near point moves, and which layers get a source of their own. Opacity is 1 up
 * to 250 m and falls to 0 at 320 m.
 */
import { expect, test } from 'vitest';
import { destinationAtBearing } from '../nav/geo/geodesy';
import { pointFeatures } from './mapFeatures';
import { nearHouses, nearPoint, nearPoints, withPlacesApart } from './mapNear';

const car = { lat: 46.4448, lon: 30.7464 };

// The step is 40 m: at 39.9 m the same object comes back, at 40.1 m a new point.
test('the near point follows the car in steps', () => {
  const first = nearPoint(null, car);
  expect(nearPoint(first, destinationAtBearing(car, 1, 39.9))).toBe(first);
  const moved = destinationAtBearing(car, 1, 40.1);
  expect(nearPoint(first, moved)).toEqual(moved);
  expect(nearPoint(first, null)).toBeNull();
});

// At 285 m the opacity is (320 - 285) / 70 = 0.5; at 321 m it would be below 0, so the door is
// dropped.
test('doors fade like house numbers, and without a near point all of them show', () => {
  const doors = pointFeatures(
    [100, 285, 321].map(distanceM => destinationAtBearing(car, 2, distanceM)),
    (_, index) => ({ r: String(index) }),
  );
  const shown = (near: typeof car | null) =>
    nearPoints(doors, near).features.map(({ properties: { r, o } }) => [r, o.toFixed(2)]);
  expect(shown(car)).toEqual([
    ['0', '1.00'],
    ['1', '0.50'],
  ]);
  expect(shown(null).map(([, opacity]) => opacity)).toEqual(['1.00', '1.00', '1.00']);
});

test('house numbers fade with their distance from the car', () => {
  const houses = [100, 250, 285, 319].map(distanceM => ({
    house: String(distanceM),
    ...destinationAtBearing(car, 2, distanceM),
  }));
  // The stub answers only to a radius of 320, so this also checks that the search reaches to the
  // end of the fade.
  const shown = nearHouses({ housesNear: (_, radiusM) => (radiusM === 320 ? houses : []) }, car)!;
  expect(shown.features.map(({ properties }) => [properties.n, properties.o.toFixed(2)])).toEqual([
    ['100', '1.00'],
    ['250', '1.00'],
    ['285', '0.50'],
    ['319', '0.01'],
  ]);
  expect(shown.features[0].geometry.coordinates).toEqual([houses[0].lon, houses[0].lat]);
  expect(nearHouses(null, car)).toBeNull();
});

test('reads only the places anew when they are narrowed', () => {
  const layer = (id: string, sourceLayer: string) => ({
    id,
    type: 'symbol',
    source: 'map',
    'source-layer': sourceLayer,
  });
  const tiles = { type: 'vector', url: 'pmtiles://streets' };
  const { sources, layers } = withPlacesApart({
    sources: { map: tiles },
    layers: [layer('names', 'transportation_name'), layer('cafes', 'poi')],
  });
  // Only the `poi` layer moves to the copy, which describes the same tiles.
  expect(layers.map(({ source }) => source)).toEqual(['map', 'map-places']);
  expect(sources).toEqual({ map: tiles, 'map-places': tiles });
});
