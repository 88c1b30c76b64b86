import type { Feature, Position } from 'geojson';
import { expect, test } from 'vitest';
import { nearestStreet, pinLevel } from './mapPick';

function street(properties: object, ...coordinates: Position[]): Feature {
  return { type: 'Feature', properties, geometry: { type: 'LineString', coordinates } };
}

const finger = { lat: 60, lon: 30 };

test('the nearest named street is picked', () => {
  // At 60 degrees north a degree of longitude is half as long, so the street to the east is the nearer one.
  const east = street({ name: 'Східна', 'name:en': 'Skhidna' }, [30.003, 59.9], [30.003, 60.1]);
  const north = street({ name: 'Північна', name_en: 'Північна' }, [29.9, 60.002], [30.1, 60.002]);
  const unnamed = street({ name: '' }, [30, 59.9], [30, 60.1]);
  const endsBefore = street({ name: 'Коротка' }, [30, 59.8], [30, 59.99]);
  expect(nearestStreet([unnamed, endsBefore, north, east], finger)).toEqual({
    name: 'Східна',
    nameEn: 'Skhidna',
  });
  expect(nearestStreet([north, { ...north, properties: { name: 'Друга' } }], finger)).toEqual({
    name: 'Північна',
    nameEn: null,
  });
  expect(nearestStreet([unnamed], finger)).toBeNull();
});

test.each([
  [13, 'building'],
  [12.9, 'settlement'],
  [9, 'settlement'],
  [8.9, null],
])('a pin dropped at zoom %d stands for: %s', (zoom, level) => {
  expect(pinLevel(zoom)).toBe(level);
});
