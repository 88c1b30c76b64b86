/*
 * Checks the finder on made-up corners whose true wheel order and car size are known. `learn`
 * plays a drive into a finder, from scratch or on top of earlier sums, and returns it for its
 * verdict. The cases cover orders found despite uneven tyres, drives that leave the matter open,
 * and fields that cannot be four wheels.
 */
import { expect, test } from 'vitest';
import { wheelSpeeds } from '../../../devtools/emulator/mazdaFrames';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import { WheelOrderFinder, type WheelOrderSums } from './wheelOrderFinder';

interface Drive {
  seconds?: number;
  /** Which wheel each field shows, 0 to 3 for front left, front right, rear left and rear right. */
  fields?: number[];
  /** Shares by which the tyres differ. */
  tyres?: number[];
  /** How much of the turning goes left. */
  leftShare?: number;
  handled?: boolean;
  sums?: WheelOrderSums;
}

/** Corners at 30 km/h, seen by a gyro and by wheels that the car tells 100 ms later and not quite exactly. */
function learn(drive: Drive) {
  const {
    seconds = 150,
    fields = [3, 0, 2, 1],
    tyres = [1, 1, 1, 1],
    leftShare = 0.5,
    handled,
    sums,
  } = drive;
  // A fixed seed, so the noise is the same at each run.
  const random = new Rng(3);
  const finder = new WheelOrderFinder(sums);
  const yawAt = (tS: number) => {
    const corner = tS % 12;
    // Spreads the left turns evenly: a share of 0.5 alternates, 0.8 gives four lefts in five
    // corners, and 1 gives no right turn at all.
    const isLeft = (Math.floor(tS / 12) * leftShare) % 1 < leftShare;
    // Six seconds of corner, then six straight. One corner turns the car by about 0.95 rad, so two
    // to a side pass the quarter turn required.
    return corner < 6 ? 0.25 * Math.sin((Math.PI * corner) / 6) * (isLeft ? 1 : -1) : 0;
  };
  for (let step = 0; step < seconds * 100; step++) {
    const tS = step / 100;
    finder.addGyro(tS * 1e6, handled ? null : yawAt(tS) + 0.01 * random.gauss());
    // Gyro at 100 Hz, wheels at every tenth step, the 100 ms that the finder counts for a sample.
    if (step % 10 !== 0) continue;
    const wheels = wheelSpeeds(30, yawAt(tS - 0.1)).map(
      (kph, i) => (kph * tyres[i]) / 3.6 + 0.01 * random.gauss(),
    );
    finder.addFields(
      tS * 1e6,
      fields.map(wheel => wheels[wheel]),
    );
  }
  return finder;
}

test.each<[string, Drive]>([
  ['equal tyres', {}],
  ['one worn tyre and one flat', { tyres: [1, 0.985, 1.01, 1] }],
  ['mostly left turns', { leftShare: 0.8, seconds: 300 }],
])('puts the wheels in order and measures the car: %s', (_, drive) => {
  const verdict = learn(drive).verdict();
  // Fields show wheels 3, 0, 2, 1, so front left is field 1, front right field 3, rear left field
  // 2 and rear right field 0.
  expect(verdict?.order).toEqual([1, 3, 2, 0]);
  if (!verdict?.order) return;
  expect(verdict.trackM).toBeCloseTo(1.6, 1);
  expect(verdict.frontTrackM).toBeCloseTo(1.6, 1);
  // Looser than the tracks, which must be within 0.05 m.
  expect(Math.abs(verdict.wheelbaseM - 2.7)).toBeLessThan(0.2);
});

test.each<[string, Drive, string | undefined]>([
  ['two minutes are not full', { seconds: 115 }, undefined],
  ['the car turned to one side only', { leftShare: 1 }, undefined],
  ['the phone was in a hand', { handled: true }, undefined],
  ['three fields show right wheels', { fields: [1, 3, 3, 0] }, 'not two wheels a side'],
  ['an axle is there twice', { fields: [1, 1, 0, 2] }, 'not two wheels an axle'],
])('gives no order when %s', (_, drive, reason) => {
  const verdict = learn(drive).verdict();
  // An order would also give undefined here, so the next line rules it out.
  expect(verdict && !verdict.order ? verdict.reason : undefined).toBe(reason);
  expect(verdict?.order ?? null).toBeNull();
});

test('goes on where an earlier drive ended', () => {
  const first = learn({ seconds: 80 });
  expect(first.verdict()).toBeNull();
  const second = learn({ seconds: 80, sums: JSON.parse(JSON.stringify(first.sums)) });
  // 80 s would be 16 stretches, but the earliest wheel sample has no gyro readings from before the
  // drive, so the last stays unfilled. Twice 15 passes the 24 needed.
  expect([first.stretches, second.verdict()?.order]).toEqual([15, [1, 3, 2, 0]]);
});
