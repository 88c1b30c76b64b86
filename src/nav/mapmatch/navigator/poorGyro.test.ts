import { describe, expect, it } from 'vitest';
import { SteadyCar } from './testing/steadyCar';

const SATELLITES = { speedMps: 10, courseRad: 0, courseAccRad: 0.03 };

function carWith(gyroOffset: number): SteadyCar {
  const car = new SteadyCar();
  car.phone = { gyroOffset, tremor: 0.02 };
  return car;
}

function headingOf(car: SteadyCar): number {
  const dot = car.nav.estimate()!;
  return dot.mode === 'dr' ? Math.sin(dot.headingRad) : Number.NaN;
}

describe.each([0, 0.004, -0.012, 0.026])('a gyro that turns by %d rad/s at rest', gyroOffset => {
  it('is known after the short stand before the car drives off', () => {
    const car = carWith(gyroOffset).drive(6, { kph: 0 });
    car.startFromPose();
    car.drive(60);
    expect(car.missM).toBeLessThan(5);
  });

  it('is known by the fixes when the app is opened on the way', () => {
    const car = carWith(gyroOffset);
    for (let second = 0; second < 90; second++) car.drive(1).fix(0, 0, SATELLITES);
    car.drive(30);
    expect(car.missM).toBeLessThan(15);
  });
});

it('follows a ferry that turns under the standing car', () => {
  const car = carWith(0);
  car.startFromPose();
  car.drive(6, { kph: 0 }).drive(40, { kph: 0, left: 0.01 });
  expect(headingOf(car)).toBeCloseTo(-Math.sin(0.4), 1);
});
