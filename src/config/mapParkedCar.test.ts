import { expect, test } from 'vitest';
import { destinationAtBearing } from '../nav/geo/geodesy';
import { carImage, carScale, dotOnCar } from './mapParkedCar';
import { metresPerPoint } from './mapScale';

test('the car grows slower than the ground, until it would get too short to see', () => {
  const scales = [13, 15, 17, 19, 21, 22].map(zoom => Number(carScale(50, zoom).toFixed(2)));
  expect(scales).toEqual([1, 1, 2, 4, 8, 14.89]);
});

test.each([
  [1.15, 3, '', 1.15],
  [1.2, 3, '-x6', 0.2],
  [2.5, 3, '-x12', 2.5 / 12],
  [5, 3, '-x12', 5 / 12],
])('at size %d on a screen of density %d the picture "%s" is sharp', (size, pixelRatio, suffix, drawnAt) => {
  const image = carImage(size, pixelRatio);
  expect(image).toEqual({ suffix, size: expect.closeTo(drawnAt) });
});

const QUARTER = Math.PI / 2;
const car = { lat: 50, lon: 30, headingRad: 1 };

/** At zoom 17 the car is 26 points wide and 56 long, its rim not counted, and the dot 26 across. */
test.each([
  { at: 0, points: 42, isOn: true },
  { at: 0, points: 44, isOn: false },
  { at: 0, points: 50, wasOn: true, isOn: true },
  { at: 0, points: 52, wasOn: true, isOn: false },
  { at: QUARTER, points: 27, isOn: true },
  { at: QUARTER, points: 29, isOn: false },
])('the dot lies on the car: %o', ({ at, points, wasOn = false, isOn }) => {
  const position = destinationAtBearing(car, car.headingRad + at, points * metresPerPoint(50, 17));
  expect(dotOnCar(position, car, { zoom: 17, wasOn })).toBe(isOn);
});
