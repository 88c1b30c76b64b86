import { describe, expect, it } from 'vitest';
import type { ImuSample } from './imu';
import type { WheelSample } from './inputs';
import { WheelYawSource, wheelYawSamples } from './wheelYaw';

const TRUE_TRACK_M = 1.6;

/** What the wheels of a car say that turns left at a rate; 0.1 s late, as they are. */
function wheels(tS: number, left: number, change: Partial<WheelSample> = {}): WheelSample {
  const speedMps = change.speedMps ?? 10;
  const half = (left * TRUE_TRACK_M) / 2;
  const wheelsMps = [speedMps, speedMps, speedMps - half, speedMps + half] as const;
  return { tUs: Math.round((tS + 0.1) * 1e6), speedMps, wheelsMps, ...change };
}

const phone = (tS: number, left = 0.7): ImuSample => ({
  tUs: Math.round(tS * 1e6),
  gyro: [0, 0, left],
  gravity: [0, 0, -9.81],
  userAccel: [0, 0, 0],
});

describe('WheelYawSource', () => {
  it.each<[string, WheelSample[], number | null]>([
    ['between two samples', [wheels(1, 0.1), wheels(1.5, 0.2)], 0.15],
    ['next to the only sample', [wheels(1, 0.1)], 0.1],
    ['in reverse', [wheels(1.2, 0.1, { reverse: true })], -0.1],
    ['from the gyro, when the next wheels are too far', [wheels(0.8, 0.1), wheels(1.7, 0.1)], 0.7],
    ['not at all, when the car was standing last', [wheels(-1, 0, { speedMps: 0 })], 0],
    [
      'from the gyro, when the car may be creeping backwards',
      [wheels(1.2, 0.1, { speedMps: 1.5, noGear: true })],
      0.7,
    ],
    ['from nowhere, without wheels', [], null],
  ])('tells the turn %s', (_, samples, expected) => {
    const source = new WheelYawSource();
    for (const sample of samples) source.addWheels(sample);
    const level = source.substitute(phone(1.25));
    if (expected === null) expect(level).toBeNull();
    else expect(level!.gyro[2]).toBeCloseTo(expected, 9);
  });

  it('takes the wheels of a creeping car when the phone is in a hand, and says so', () => {
    const source = new WheelYawSource();
    source.addWheels(wheels(1.2, 0.1, { speedMps: 1.5, noGear: true }));
    source.addGyro(1_250_000, null);
    expect(source.substitute(phone(1.25))).toMatchObject({
      gyro: [0, 0, expect.closeTo(0.1)],
      handled: true,
    });
  });

  /** A minute of bends, seen by wheels with a wider track and a smaller left tyre. */
  function teach(source: WheelYawSource, { trackM = 1.55, tyre = 0.002, gyroScale = 1 } = {}) {
    const verdicts: (boolean | null)[] = [];
    for (let tick = 0; tick <= 1200; tick++) {
      const tS = tick / 20;
      const left = 0.25 * Math.sin(tS / 4);
      source.addGyro(Math.round(tS * 1e6), left * gyroScale);
      if (tick % 2 > 0 || tick < 4) continue;
      const then = 0.25 * Math.sin((tS - 0.1) / 4);
      const half = (then * trackM) / 2;
      const wheelsMps = [10, 10, 10 - half, 10 + half + 10 * tyre] as const;
      verdicts.push(source.learn({ tUs: Math.round(tS * 1e6), speedMps: 10, wheelsMps }));
    }
    return verdicts.filter(v => v !== null);
  }

  it('learns track and tyres from bends in which wheels and gyro agree, in a small car too', () => {
    const source = new WheelYawSource();
    teach(source, { trackM: 1.42, tyre: 0.001 });
    expect(Math.abs(source.calibration.trackM - 1.42)).toBeLessThan(0.03);
    expect(source.calibration.tyre).toBeCloseTo(0.001, 3);
    expect(source.seed(source.calibration)).toBe(false); // what it learnt itself is worth more
  });

  it('turns with the phone while a changed tyre says otherwise, until that is learnt', () => {
    const source = new WheelYawSource({
      trackM: 1.6,
      tyre: 0,
      trackSigmaM: 0.01,
      tyreSigma: 0.0005,
      learnedS: 0,
    });
    const left: number[] = [];
    for (let tick = 0; tick <= 1200; tick++) {
      const tS = tick / 20;
      source.addGyro(Math.round(tS * 1e6), 0);
      const straightOn = { tUs: Math.round(tS * 1e6), speedMps: 30, wheelsMps: [30, 30, 30, 30.3] as const };
      source.addWheels(straightOn);
      source.learn(straightOn);
      left.push(source.substitute(phone(tS, 0))!.gyro[2]);
    }
    const fromS = (s: number) => Math.max(...left.slice(20 * s));
    expect(fromS(0)).toBeGreaterThan(0.1);
    expect(fromS(6)).toBeLessThan(0.003);
    expect(source.calibration.tyre).toBeCloseTo(0.01, 3);
  });

  it('learns nothing where they disagree, nor from wheels that are exact', () => {
    const source = new WheelYawSource();
    expect(teach(source, { gyroScale: 1.8 })).toContain(false);
    expect(source.calibration.trackM).toBeCloseTo(1.6, 2);
    const exact = new WheelYawSource(null, {}, true);
    expect(teach(exact)).toEqual([]);
    expect(exact.seed(source.calibration)).toBe(false);
  });
});

it('wheelYawSamples gives the bare rates, backwards too', () => {
  const rates = wheelYawSamples([wheels(1, 0.1), wheels(2, 0.1, { reverse: true })]);
  expect(rates).toEqual([
    { tUs: 1_100_000, radps: expect.closeTo(0.1) },
    { tUs: 2_100_000, radps: expect.closeTo(-0.1) },
  ]);
});
