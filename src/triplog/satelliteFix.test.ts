/*
 * Pins down how a phone's fix is judged and converted: which speed and accuracy make it a
 * satellite fix, and what a position holds when some numbers are unknown.
 */
import { expect, test } from 'vitest';
import { isSatelliteRecord, mapFixToPosition } from './satelliteFix';
import { fixAt } from './testing/recorderRig';

const { NaN: none } = Number;

// A speed of 0 is known and counts; an accuracy of exactly 50 m is already too coarse.
test.each([
  [0, 10, true],
  [10, 49.9, true],
  [10, 50, false],
  [10, none, false],
  [-1, 10, false],
  [none, 10, false],
])('a fix with %f m/s and %f m of accuracy: by satellites %s', (speedMps, hAccM, isSatellite) => {
  expect(isSatelliteRecord({ speedMps, hAccM })).toBe(isSatellite);
});

test('a fix becomes a position without what it does not know', () => {
  const fix = fixAt(0, 50.45, { utcUs: 1500, courseRad: 1 });
  const place = { lat: 50.45, lon: 30.5, source: 'gnss', timestamp: 1.5 };
  expect(mapFixToPosition(fix, 'UNTRUSTED', 7)).toEqual({
    ...place,
    headingRad: 1,
    speedMps: 10,
    accuracyM: 5,
    trust: 'UNTRUSTED',
    lastTrustedFixAt: 7,
  });
  // Course and speed come out undefined, which `toEqual` treats like missing keys.
  const vague = { ...fix, courseRad: none, speedMps: -1, hAccM: none };
  expect(mapFixToPosition(vague)).toEqual({ ...place, accuracyM: 9999, trust: 'TRUSTED' });
});
