import { expect, test, vi } from 'vitest';
import { CalibrationStore, PARKED_POSE_KEY, PARKED_POSES_KEY } from './calibrationStore';
import type { PhoneMount } from './phoneOnly/phoneMount';

const PHONE = { model: 'one', os: 'android 15' };
const POSE = { lat: 50, lon: 30, headingRad: 1, posSigmaM: 4, headingSigmaRad: 0.1 };
const MOUNT: PhoneMount = { up: [0, 0, 1], left: [1, 0, 0], agreement: 0.9, turnS: 60, absPerS: 1 };

function createStore(stored: Record<string, unknown> = {}) {
  const entries = new Map(Object.entries(stored).map(([key, value]) => [key, JSON.stringify(value)]));
  const setJson = vi.fn((key: string, value: unknown) => void entries.set(key, JSON.stringify(value)));
  const kv = { getJson: (key: string) => JSON.parse(entries.get(key) ?? 'null'), setJson };
  return { store: new CalibrationStore(kv, PHONE), kv, setJson };
}

test('what was learnt comes back a little less certain, and what is not certain is not kept', () => {
  const { store } = createStore();
  const saved = [
    store.saveSpeedScale('a', 1.02, 1e-4),
    store.saveSpeedScale('b', 1.2, 1e-5),
    store.saveSpeedScale('b', 1.02, 2e-4),
    store.saveWheelYaw('a', { tyre: 0.005, tyreSigma: 0, learnedS: 60 }),
    store.saveWheelYaw('b', { tyre: 0.001, tyreSigma: 0, learnedS: 59 }),
  ];
  expect(saved).toEqual([true, false, false, true, false]);
  expect([store.speedScale('a'), store.speedScale('b')]).toEqual([{ ks: 1.02, ksVar: 2e-4 }, null]);
  expect([store.wheelYaw('a'), store.wheelYaw('b')]).toEqual([{ tyre: 0.005, tyreSigma: 0.0005 }, null]);
});

test('what a phone has taught of itself belongs to that phone, and is written only when it is news', () => {
  const { store, kv, setJson } = createStore();
  expect(store.saveGnssLag({ lagS: 0.4, windows: 8, rmsM: 2 })).toBe(true);
  expect(store.saveGnssLag({ lagS: 0.4, windows: 8, rmsM: 1 })).toBe(false);
  for (const _ of 'ab') store.saveGyroRest([0, 0.01, 0]);
  expect(setJson).toHaveBeenCalledTimes(2);
  expect(store.gnssLag()?.lagS).toBe(0.4);
  expect(store.gyroRest()).toEqual([0, 0.01, 0]);
  const updated = new CalibrationStore(kv, { ...PHONE, os: 'android 16' });
  expect([updated.gyroRest(), updated.gnssLag()]).toEqual([null, null]);
  expect(store.gnssLag()).toBeNull();
});

test.each([
  [{}, true],
  [{ speedMps: 12 }, true],
  [{ speedMps: '12' }, false],
  [{ lat: null }, false],
  [{ lon: null }, false],
  [{ headingRad: 'north' }, false],
])('a stored pose with %o is used: %s', (change, used) => {
  const { store } = createStore({ [PARKED_POSES_KEY]: { a: { ...POSE, ...change } } });
  expect(store.parkedPose('a') !== null).toBe(used);
});

test('the one pose of earlier versions moves over with the first write', () => {
  const { store } = createStore({ [PARKED_POSE_KEY]: { ...POSE, vin: 'a' } });
  expect(store.parkedPose('a')).toMatchObject(POSE);
  store.saveParkedPose('b', POSE);
  expect([store.parkedPose('a'), store.parkedPose('b')]).toEqual([
    expect.objectContaining(POSE),
    expect.objectContaining({ vin: 'b' }),
  ]);
  store.clearParkedPose('a');
  store.clearParkedPose('b');
  expect(store.parkedPose('a')).toBeNull();
});

test('a car that gets its name keeps the newer of what is known', () => {
  const { store } = createStore();
  store.saveSpeedScale('unknown-car', 0.9, 1e-5, 1);
  store.saveSpeedScale('vin', 1.1, 1e-5, 2);
  store.savePhoneMount('unknown-car', MOUNT, 3);
  store.saveParkedPose('unknown-car', POSE, 3);
  store.moveCar('unknown-car', 'vin');
  expect(store.speedScale('vin')?.ks).toBe(1.1);
  expect(store.phoneMount('vin')).toEqual(MOUNT);
  expect(store.parkedPose('vin')).toEqual({ ...POSE, vin: 'vin', savedAt: 3 });
  expect([store.speedScale('unknown-car'), store.parkedPose('unknown-car')]).toEqual([null, null]);
});

test('a full disk costs only what would have been remembered', () => {
  const { store, setJson } = createStore();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  setJson.mockImplementation(() => {
    throw new Error('disk full');
  });
  store.saveParkedPose('a', POSE);
  store.clearParkedPose('a');
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
