/*
 * Drives a simulated car past SpeedProbation and checks the verdict and its reason. Each case
 * distorts what CAN tells against a true speed that OBD reports in whole km/h. The last test
 * compares how many pairs a gross and a slight error of scale take to fail.
 */
import { expect, test } from 'vitest';
import type { FourWheels } from '../profiles/carProfile';
import { type ProbationVerdict, SpeedProbation } from './speedProbation';

interface Car {
  /** What CAN tells, for the true speed in km/h and the time in s. */
  can?(kph: number, tS: number): number;
  wheels?: FourWheels<number>;
  reverse?: boolean;
  /** Highest speed, and how long the car stands after each minute. */
  maxKph?: number;
  standS?: number;
}

/** Drives for up to a quarter of an hour: a minute between 20 km/h and the highest speed, then a stop. */
function check({ can = kph => kph, wheels, reverse = false, maxKph = 60, standS = 10 }: Car) {
  const probation = new SpeedProbation();
  const loopS = 60 + standS;
  for (let i = 0; i < 9000; i++) {
    const tS = i / 10;
    const loop = tS % loopS;
    const kph = loop < 60 ? 20 + (maxKph - 20) * Math.sin((Math.PI * loop) / 60) : 0;
    // OBD answers every half second and is stamped 30 ms before the CAN sample of the same step.
    // It thus falls between two CAN samples 100 ms apart, and addCan pairs it at once. The first
    // one has no CAN sample before it and is lost.
    if (i % 5 === 0) probation.addObd(tS * 1e6 - 30_000, Math.round(kph));
    const speedMps = Math.max(0, can(kph, tS)) / 3.6;
    const wheelsMps = wheels ? (wheels.map(share => share * speedMps) as FourWheels<number>) : null;
    probation.addCan({ tUs: tS * 1e6, speedMps, wheelsMps, gear: null, reverse });
    if (probation.verdict) return probation.verdict;
  }
  // Still undecided after 9000 steps of 0.1 s. Without a counted standstill the check can never
  // pass, however well the speeds agree.
  return { pass: null, reason: null, stats: probation.stats() };
}

type Expected = [pass: boolean | null, reason: ProbationVerdict['reason']];

test.each<[string, Car, Expected]>([
  ['the same speed', {}, [true, null]],
  ['4 % lower, as speedometers have it', { can: kph => kph * 0.96 }, [true, null]],
  [
    '15 % higher: too far off to pass, and no better after ten minutes',
    { can: kph => kph * 1.15 },
    [false, 'scale'],
  ],
  ['in miles', { can: kph => kph / 1.609 }, [false, 'scale']],
  ['a speed that wavers by 8 %', { can: (kph, tS) => kph * (1 + 0.08 * Math.sin(tS)) }, [false, 'spread']],
  [
    'another quantity of the same size',
    { can: (_, tS) => 45 + 0.4 * Math.sin(tS / 9) },
    [false, 'correlation'],
  ],
  ['a speed that froze', { can: () => 45.1 }, [false, 'standstill']],
  ['8 km/h while the car stands', { can: kph => kph || 8 }, [false, 'standstill']],
  ['one wheel that is none', { wheels: [0.9, 0.9, 0.9, 1.3] }, [false, 'wheels']],
  ['one wheel 5 % larger', { wheels: [0.987, 0.987, 0.987, 1.039] }, [false, 'wheels']],
  ['a motorway without a stop', { standS: 0 }, [null, null]],
  ['nothing but reversing at standstill', { reverse: true }, [null, null]],
])('CAN tells %s', (_, car, expected) => {
  const { pass, reason } = check(car);
  expect([pass, reason]).toEqual(expected);
});

test('a clear disagreement ends the check at once, a faint one gets its chance', () => {
  // A scale of 1.3 lies beyond failScale, so the first check with 60 scale pairs fails it; checks
  // come every ten pairs, hence fewer than 70. 1.15 lies between the pass and fail limits and
  // waits for maxScalePairs.
  expect(check({ can: kph => kph * 1.3 }).stats.scalePairs).toBeLessThan(70);
  expect(check({ can: kph => kph * 1.15 }).stats.scalePairs).toBeGreaterThanOrEqual(600);
});
