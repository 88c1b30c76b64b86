import { expect, test } from 'vitest';
import { destinationAtBearing } from '../nav/geo/geodesy';
import { entranceArea, entranceFeatures, nearFilter, nearHouses, nearOpacity, nearPoint } from './mapNear';

const car = { lat: 46.4448, lon: 30.7464 };

test('the near point follows the car in steps', () => {
  const first = nearPoint(null, car);
  expect(nearPoint(first, destinationAtBearing(car, 1, 39.9))).toBe(first);
  const moved = destinationAtBearing(car, 1, 40.1);
  expect(nearPoint(first, moved)).toEqual(moved);
  expect(nearPoint(first, null)).toBeNull();
});

test('without a near point nothing is narrowed', () => {
  const base = ['has', 'name'];
  expect(nearFilter(null, { radiusM: 250 })).toEqual(['all']);
  expect(nearFilter(null, { radiusM: 250 }, base)).toBe(base);
  expect(nearOpacity(null, { radiusM: 250 })).toBe(1);
});

test('entrances are looked up for twice the view and kept while it moves within', () => {
  const view = [30, 50, 30.01, 50.01];
  const area = entranceArea(null, view, 16)!;
  expect(area.map(degrees => degrees.toFixed(4))).toEqual(['29.9950', '49.9950', '30.0150', '50.0150']);
  expect(entranceArea(area, [30.004, 50, 30.014, 50.01], 16)).toBe(area);
  expect(entranceArea(area, [30.006, 50, 30.016, 50.01], 16)).not.toBe(area);
  for (const [bounds, zoom] of [
    [view, 14.9],
    [[30, 50, Number.NaN, 50.01], 16],
    [[30, 50, 30.01], 16],
  ] as const) {
    expect(entranceArea(null, [...bounds], zoom)).toBeNull();
  }
  const [, south, , north] = entranceArea(null, [30, 50, 30.2, 50.2], 15)!;
  expect(north - south).toBeCloseTo(0.06);
});

test('house numbers fade with their distance from the car', () => {
  const houses = [100, 250, 285, 319].map(distanceM => ({
    house: String(distanceM),
    ...destinationAtBearing(car, 2, distanceM),
  }));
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

test('a door without a label is one with an empty label', () => {
  const doors = [
    { ref: '12', ...car },
    { ref: null, ...car },
  ];
  const shown = entranceFeatures({ entrancesIn: () => doors }, [30, 46, 31, 47])!;
  expect(shown.features.map(({ properties }) => properties.r)).toEqual(['12', '']);
});
