/*
 * Feeds TripWay ten minutes of made-up driving and checks that the distance holds when the
 * satellites or the car's own speed fall silent.
 */
import { expect, test } from 'vitest';
import { fixAt } from './testing/recorderRig';
import { TripWay } from './tripWay';

const METRE = 1 / 111_195;

/** How far north the satellites say that the car is, in metres; null when they say nothing. */
const SKIES: [string, (second: number) => number | null][] = [
  ['clear', second => 20 * second],
  ['jammed after the first minute', second => (second < 60 ? 20 * second : null)],
  ['jammed until the last minute', second => (second > 540 ? 20 * second : null)],
  ['jammed on the way there and back', second => (second % 600 === 0 ? 0 : null)],
  ['spoofed into circles over an airport', second => (second < 60 ? 20 * second : 6e5 + 50 * (second % 2))],
];

test.each(SKIES)('a drive of 12 km is as long when the satellites are %s', (_, northM) => {
  const way = new TripWay();
  for (let second = 0; second <= 600; second++) {
    const m = northM(second);
    if (m !== null) way.addFix(fixAt(second * 1e6, 44 + m * METRE));
    // Coming 0.3 s after the fix, this adds 6 m; addFix carries the speed on for the other 14 m of
    // each second.
    way.addSpeed(second * 1e6 + 300_000, 20);
  }
  expect(Math.abs(way.distanceM - 12_000)).toBeLessThan(100);
});

test('a car that no longer tells its speed goes as far as the satellites say', () => {
  const way = new TripWay();
  // Carried on for 3 s only: until then 10 m by satellite against 20 m by car stays within the 11
  // m allowed, so the straight line counts.
  way.addSpeed(0, 20);
  for (let second = 0; second <= 600; second++) way.addFix(fixAt(second * 1e6, 44 + 10 * second * METRE));
  expect(Math.abs(way.distanceM - 6000)).toBeLessThan(50);
});
