/*
 * Pins the arithmetic that divides a level range into steps and snaps a level to one of them.
 */
import { expect, test } from 'vitest';
import { nearestStep, stopsBetween } from './levelSteps';

test.each([
  [{ min: 0, max: 10, step: 1 }, 9],
  [{ min: 0, max: 1, step: 0.25 }, 3],
  [{ min: 0, max: 1, step: 0.8 }, 0],
  [{ min: 0, max: 1, step: 5 }, 0],
])('%o has %d stops between the ends', (range, stops) => {
  expect(stopsBetween(range)).toBe(stops);
});

test('a reported level snaps to steps counted from the lower end', () => {
  expect(nearestStep(0.6, { min: 0, max: 1, step: 0.25 })).toBe(0.5);
  // (7.4 - 1) / 3 rounds to 2 steps, so 1 + 6 = 7; counting from zero would give 6.
  expect(nearestStep(7.4, { min: 1, max: 10, step: 3 })).toBe(7);
});
