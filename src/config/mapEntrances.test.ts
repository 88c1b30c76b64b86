/*
 * Checks how the area for looking up entrances grows, is reused and is capped, and how doors
 * become map points.
 */
import { expect, test } from 'vitest';
import { entranceArea, entranceFeatures } from './mapEntrances';

test('entrances are looked up for twice the view and kept while it moves within', () => {
  const view = [30, 50, 30.01, 50.01];
  const area = entranceArea(null, view, 16)!;
  // The view is 0.01 degrees wide; half of that, 0.005, is added on each side.
  expect(area.map(degrees => degrees.toFixed(4))).toEqual(['29.9950', '49.9950', '30.0150', '50.0150']);
  expect(entranceArea(area, [30.004, 50, 30.014, 50.01], 16)).toBe(area);
  // The east edge, 30.016, now lies beyond the area's 30.015, so a new area is made.
  expect(entranceArea(area, [30.006, 50, 30.016, 50.01], 16)).not.toBe(area);
  for (const [bounds, zoom] of [
    [view, 14.9],
    [[30, 50, Number.NaN, 50.01], 16],
    [[30, 50, 30.01], 16],
  ] as const) {
    // Unusable bounds or too low a zoom give back the previous area, here null.
    expect(entranceArea(null, [...bounds], zoom)).toBeNull();
  }
  // Half the height, 0.1, is capped at 0.015 and then doubled, which makes 0.06 from south to
  // north.
  const [, south, , north] = entranceArea(null, [30, 50, 30.2, 50.2], 15)!;
  expect(north - south).toBeCloseTo(0.06);
});

test('a door without a label is one with an empty label', () => {
  const doors = [
    { ref: '12', lat: 46.44, lon: 30.74 },
    { ref: null, lat: 46.44, lon: 30.74 },
  ];
  const shown = entranceFeatures({ entrancesIn: () => doors }, [30, 46, 31, 47])!;
  expect(shown.features.map(({ properties }) => properties.r)).toEqual(['12', '']);
});
