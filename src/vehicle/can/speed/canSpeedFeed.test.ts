import { expect, test } from 'vitest';
import { mazdaFrame } from '../../../devtools/emulator/mazdaFrames';
import { fakeBus } from '../testing/fakeBus';
import { CanSpeedFeed, type CanSpeedFeedDeps, type CanWheelSample } from './canSpeedFeed';

function start(options: Partial<CanSpeedFeedDeps> = {}) {
  const fake = fakeBus('JM3TESTCAR0000001');
  const feed = new CanSpeedFeed({ ...fake.deps, ...options });
  const checked: number[] = [];
  const samples: CanWheelSample[] = [];
  feed.onSpeed(({ speedMps }) => checked.push(speedMps));
  feed.onSample(sample => samples.push(sample));
  feed.start();
  /** A second at 36 km/h. */
  const drive = (seconds: number, id = 0x215) => {
    for (let i = 0; i < seconds * 50; i++) {
      fake.wait(0.02);
      fake.hear(id, mazdaFrame(id, { speedKph: 36, yawRad: 0 }) ?? [1, 2, 3]);
    }
  };
  return { ...fake, feed, checked, samples, drive };
}

test('the frames heard before the car was known count too', () => {
  const { car, drive, samples } = start();
  drive(3.9);
  expect(car.pushed).toEqual([]);
  drive(0.2);
  expect(car.pushed.length).toBeGreaterThan(38);
  expect(car.pushed[0].tUs).toBeLessThan(1_200_000);
  expect(car.pushed.at(-1)).toMatchObject({ speedMps: 10, raw: 36, source: 'can' });
  expect(samples).toHaveLength(car.pushed.length);
});

test('until it is promoted, the speed of a car on probation goes to those who check it alone', () => {
  const { car, feed, drive, checked, samples } = start({ admit: () => false });
  feed.promote();
  drive(6);
  expect([checked.length > 50, car.pushed, samples, car.notes]).toEqual([true, [], [], []]);
  feed.promote();
  feed.promote();
  drive(1);
  expect(car.pushed).toHaveLength(10);
  expect(car.notes).toEqual(['can primary: speed from the wheels, profile mazda/mazda/mazda_2017']);
});

test('a bus that tells nothing is given up on until another car comes', () => {
  const { car, drive } = start();
  drive(80, 0x123);
  expect(car.notes).toEqual([
    'can primary: no car profile with a wheel or speed message for the ids heard, OBD speed stays',
  ]);
  drive(10);
  expect(car.pushed).toEqual([]);
  car.vin = 'JM3TESTCAR0000002';
  drive(10);
  expect(car.pushed.length).toBeGreaterThan(90);
});
