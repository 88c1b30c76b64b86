/*
 * Drives the wheel order service through simulated bends, with gyro rows and wheel frames made
 * from one yaw curve. The service gets its frames, store and clock from the fake bus, and its
 * `decided` calls are collected for the checks. Progress lives in that fake's store, which is how
 * a second service or a later refresh finds what was learnt.
 */
import { expect, test } from 'vitest';
import { wheelSpeeds } from '../../../devtools/emulator/mazdaFrames';
import type { ImuSample } from '../../../nav/mapmatch/imu';
import { Emitter } from '../../../platform/emitter';
import { type FoundSpeed, foundSpeed } from '../profiles/foundSpeed';
import { fakeBus } from '../testing/fakeBus';
import { CanWheelOrder } from './canWheelOrder';
import type { WheelOrderVerdict } from './wheelOrderFinder';

const FOUND = foundSpeed('found/1d0/8/b0be16s0x0.01o0+b2be16s0x0.01o0+b4be16s0x0.01o0+b6be16s0x0.01o0')!;

function start(wheelsOf: (wheels: number[]) => number[]) {
  const fake = fakeBus('VF1TESTCAR0000002');
  const imu = new Emitter<[ImuSample[]]>();
  const decided: [FoundSpeed, WheelOrderVerdict, number][] = [];
  // Each call builds a new service on the same store and emitters, which is what a restart of the
  // app amounts to.
  const create = () =>
    new CanWheelOrder({
      ...fake.deps,
      find: () => FOUND,
      onImu: listener => imu.on(listener),
      decided: (...verdict) => decided.push(verdict),
    });
  const drive = (seconds: number) => {
    // 50 steps a second, each with two gyro rows 10 ms apart and one wheel frame.
    for (let step = 0; step < seconds * 50; step++) {
      fake.wait(0.02);
      const tS = fake.car.nowUs / 1e6;
      // Swings both ways, as a verdict needs turns to each side: one half wave turns the car by
      // 0.2 × 3 × 2 = 1.2 rad.
      const yaw = (timeS: number) => 0.2 * Math.sin(timeS / 3);
      const row = (tUs: number): ImuSample => ({
        tUs,
        gyro: [0, 0, yaw(tUs / 1e6)],
        gravity: [0, 0, -9.81],
        userAccel: [0, 0, 0],
      });
      imu.emit([row(fake.car.nowUs - 10_000), row(fake.car.nowUs)]);
      // The wheels show the yaw of 0.1 s ago, late like a real car's. 40 km/h becomes 4000, sent
      // high byte first as 15 and 160.
      const counts = wheelsOf(wheelSpeeds(40, yaw(tS - 0.1))).map(kph => Math.round(kph * 100));
      fake.hear(
        FOUND.id,
        counts.flatMap(count => [count >> 8, count & 0xff]),
      );
    }
  };
  return { ...fake, create, decided, drive };
}

test('learning goes on after a restart of the app, and ends with the order', () => {
  const { car, create, decided, drive } = start(wheels => wheels);
  const before = create();
  before.start();
  drive(62);
  before.stop();
  const after = create();
  after.start();
  drive(80);
  // The first 62 s fill 12 stretches of 5 s and the 2 s left over are lost with `stop`. The second
  // drive adds the other 12, so the verdict comes at 24 × 5 = 120 s.
  expect(decided).toEqual([[FOUND, expect.objectContaining({ order: [0, 1, 2, 3] }), 120]]);
  expect(car.notes).toEqual([
    'can discovery: learning which wheel is which in 1D0 from the gyro',
    'can discovery: learning which wheel is which in 1D0 from the gyro (1.0 min so far)',
    expect.stringMatching(/wheels of 1D0 by the gyro: fl b0be16s0x0\.01o0, .*, from 2\.0 min\)/),
  ]);
});

test('fields that are no wheels are not learnt again, unless everything gets another chance', () => {
  // The third field repeats the front right wheel, so three fields lie on the right.
  const { create, decided, drive } = start(([fl, fr, , rr]) => [fl, fr, fr, rr]);
  const service = create();
  service.start();
  drive(130);
  expect(decided).toMatchObject([[FOUND, { order: null, reason: 'not two wheels a side' }, 120]]);
  service.refresh();
  drive(130);
  // The refusal is in the store, so the refresh began no learning and the drive went unheard.
  expect(decided).toHaveLength(1);
  service.forgetNotWheels();
  service.refresh();
  drive(130);
  expect(decided).toHaveLength(2);
});
