import { expect, test } from 'vitest';
import { Emitter } from '../../../platform/emitter';
import { profileByKey } from '../profiles/matching';
import type { CanSpeedSample } from '../speed/canSpeedAverager';
import { fakeBus } from '../testing/fakeBus';
import { CanProbation } from './canProbation';

const MAZDA = profileByKey('mazda/mazda/mazda_2017')!;
const RX8 = profileByKey('mazda/rx8/mazda_rx8')!;

function start() {
  const fake = fakeBus('JM3TESTCAR0000001');
  const canSpeed = new Emitter<[CanSpeedSample]>();
  const probation = new CanProbation({
    ...fake.deps,
    onCanSpeed: listener => canSpeed.on(listener),
    promote: () => fake.car.notes.push('promoted'),
  });
  probation.start();
  /** Stop and go between 0 and 50 km/h. `factor`: how far CAN is off. */
  const drive = (seconds: number, factor = 1) => {
    for (let i = 0; i < seconds * 2; i++) {
      const kph = i % 120 < 20 ? 0 : 25 + Math.round(25 * Math.sin((i % 120) / 40));
      fake.wait(0.25);
      const speedMps = (kph * factor) / 3.6;
      const tUs = fake.car.nowUs;
      canSpeed.emit({ tUs, speedMps, wheelsMps: null, gear: null, reverse: false });
      fake.wait(0.25);
      fake.obd(kph);
    }
  };
  return { ...fake, probation, drive };
}

test('a verdict is remembered for the car and the way it is read, and a failure can be forgotten', () => {
  const { car, probation, drive } = start();
  car.listened = [0x215];
  expect([probation.admit(MAZDA), car.trusted]).toEqual([false, false]);
  drive(200, 1.5);
  expect([probation.status, car.listened]).toEqual([
    { state: 'failed', profile: MAZDA.key, reason: 'scale' },
    null,
  ]);
  expect(probation.admit(MAZDA)).toBe(false);
  expect(probation.status.state).toBe('failed');
  expect(probation.admit(RX8)).toBe(false);
  expect(probation.status.state).toBe('checking');

  probation.forgetFailed();
  expect(probation.admit(MAZDA)).toBe(false);
  drive(200);
  expect([probation.status.state, car.trusted, car.notes.includes('promoted')]).toEqual([
    'passed',
    true,
    true,
  ]);
  expect(probation.admit(MAZDA)).toBe(true);
  car.vin = 'JM3TESTCAR0000002';
  expect(probation.admit(MAZDA)).toBe(false);
});

test('a car that is only taken for a known one proves its speed anew, and leaves no trace when it is another', () => {
  const { car, probation, drive } = start();
  probation.admit(MAZDA);
  drive(200);
  car.isAssumed = true;
  for (const [factor, state] of [
    [1.5, 'aborted'],
    [1, 'passed'],
  ] as const) {
    expect([probation.admit(MAZDA), car.trusted]).toEqual([false, false]);
    drive(60, factor);
    expect([probation.status.state, car.trusted]).toEqual([state, factor === 1]);
  }
  car.isAssumed = false;
  expect(probation.admit(MAZDA)).toBe(true);
});

test('an emulated adapter needs no check, and leaves nothing behind', () => {
  const { car, probation } = start();
  car.emulated = true;
  expect(probation.admit(MAZDA)).toBe(true);
  car.emulated = false;
  expect(probation.admit(MAZDA)).toBe(false);
});

test('the same news is reported once, and not at all without consent', () => {
  const { car, probation, drive } = start();
  for (const reportsOn of [false, true, true]) {
    car.reportsOn = reportsOn;
    probation.forgetFailed();
    probation.admit(MAZDA);
    drive(200, 1.5);
  }
  expect(car.reports).toEqual([
    expect.objectContaining({ outcome: 'fail', reason: 'scale', scale_pct: 150, wheel_off_pct: -1 }),
  ]);
});

test('a report tells how well the car could be heard', () => {
  const { car, wait, hear, endWindow, obd, probation } = start();
  probation.admit(MAZDA);
  for (const breakS of [0, 1]) {
    wait(breakS);
    for (let i = 0; i < 50; i++) {
      wait(0.02);
      hear(0x215, []);
      hear(0x7e8, []);
    }
    endWindow(1);
  }
  for (let i = 0; i < 3; i++) {
    obd(30);
    wait(2.5);
  }
  expect(car.reports).toMatchObject([
    {
      outcome: 'aborted',
      reason: 'late polls',
      protocol: '6',
      adapter_model: 'stn',
      ids: '215:50',
      scale_pct: -1,
      duration_s: 8,
      break_p50_ms: 1000,
      listen_pct: 67,
      late_polls: 2,
    },
  ]);
});

test.each([
  ['two of 2.5 s while driving', 30, [2.5, 2.5], 'aborted'],
  ['one of 2.5 s', 30, [2.5, 0.5], 'checking'],
  ['gaps of 2 s and of a lost link', 30, [2, 10], 'checking'],
  ['while standing', 0, [2.5, 2.5], 'checking'],
])('late polls: %s', (_, kph, gapsS, state) => {
  const { wait, obd, probation } = start();
  probation.admit(MAZDA);
  obd(kph);
  for (const gapS of gapsS) {
    wait(gapS);
    obd(kph);
  }
  expect(probation.status.state).toBe(state);
});

test('late polls of the next car do not end the listening to it', () => {
  const { car, wait, obd, probation } = start();
  probation.admit(MAZDA);
  car.vin = 'VF1TESTCAR0000002';
  car.listened = [0x300];
  for (let i = 0; i < 3; i++) {
    obd(30);
    wait(2.5);
  }
  expect([probation.status.state, car.listened]).toEqual(['checking', [0x300]]);
});
