import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { device } from '../../platform/device';
import { fake } from '../../platform/modules/sensorCapture.memory';
import type { GnssRecord, ImuBatch } from './sensorRecords';
import { SensorService } from './service';

beforeEach(() => {
  vi.useFakeTimers();
  fake.reset();
  device.real = true;
});
afterEach(() => vi.useRealTimers());

function createService() {
  const service = new SensorService();
  const fixes: GnssRecord[] = [];
  const batches: ImuBatch[] = [];
  service.gnss.on(fix => fixes.push(fix));
  service.imu.on(batch => batches.push(batch));
  /** Lets the starts and stops under way end, and tells them. */
  const calls = async () => {
    await vi.advanceTimersByTimeAsync(0);
    return fake.calls.splice(0).join(' ');
  };
  return { service, fixes, batches, calls };
}

const FIX = { tUs: 1_000_000.4, utcUs: 5, deliveryDelayUs: 6, lat: 50, lon: 30 };

test('a sensor runs while anybody wants it', async () => {
  const { service, calls } = createService();
  service.want(true, true);
  service.want(false, false, 'navigator');
  expect(await calls()).toBe('startGnss startImu');
  expect(fake.imuOptions).toEqual({ rateHz: 100, raw: false, batchMs: 100, magRateHz: 0 });
  service.want(false, true, 'navigator');
  service.want(false, false);
  expect(await calls()).toBe('stopGnss');
  service.want(true, true);
  service.want(false, true);
  expect(await calls()).toBe('');
  expect(service.getSnapshot()).toMatchObject({
    gnssRunning: false,
    imuRunning: true,
    permission: 'granted',
  });
});

test('what fails is tried again with the next wish, and never keeps the other half off', async () => {
  const { service, calls } = createService();
  fake.gnssFailure = new Error('location service dead');
  service.want(true, true);
  expect(await calls()).toBe('startGnss startImu');
  expect(service.getSnapshot()).toMatchObject({
    gnssRunning: false,
    imuRunning: true,
    lastError: 'location service dead',
  });
  fake.gnssFailure = null;
  fake.permission = 'denied';
  service.want(true, true);
  await calls();
  expect(service.getSnapshot()).toMatchObject({
    gnssRunning: false,
    lastError: 'location permission missing',
  });
});

test('fixes come back with the permission', async () => {
  const { service, calls } = createService();
  service.want(true, true);
  await calls();
  for (const permission of ['denied', 'granted']) {
    fake.permission = permission;
    fake.emit('onAuthorization', { location: permission });
    await calls();
    expect(service.getSnapshot()).toMatchObject({ permission, gnssRunning: permission === 'granted' });
  }
});

test('what a fix does not know stays unknown', () => {
  const { service, fixes } = createService();
  fake.emit('onGnss', { ...FIX, simulated: true });
  const unknown = [fixes[0].altMslM, fixes[0].hAccM, fixes[0].speedMps, fixes[0].courseRad];
  expect(unknown).toEqual([Number.NaN, Number.NaN, Number.NaN, Number.NaN]);
  expect(fixes[0]).toMatchObject({ timestampUs: 1_000_000, latDeg: 50, lonDeg: 30, flags: 1 });
  device.real = false;
  fake.emit('onGnss', { ...FIX, tUs: 2_000_000, simulated: true, fromAccessory: true, speed: 0 });
  expect(fixes[1]).toMatchObject({ speedMps: 0, flags: 2 });
  expect(service.getSnapshot()).toMatchObject({ lastFix: fixes[1], gnssHz: 1 });
});

test('decodes whole motion rows and measures their rate', () => {
  const { service, batches } = createService();
  const row = [1.4, 2, 3, 4, 5, 6, 7, 8, 9, 10, 1, 0, 0, 0];
  fake.emit('onImuBatch', { motion: [...row, ...row, 7, 7], gyro: [], accel: [1, 2, 3, 4, 5] });
  expect(batches[0]).toEqual({
    motion: new Array(2).fill({
      timestampUs: 1,
      gyro: [2, 3, 4],
      userAccel: [5, 6, 7],
      gravity: [8, 9, 10],
      attitude: [1, 0, 0, 0],
    }),
    gyro: [],
    accel: [{ timestampUs: 1, v: [2, 3, 4] }],
  });
  for (let batch = 1; batch <= 70; batch++) {
    const motion = Array.from({ length: 10 }, () => [batch * 100_000, ...row.slice(1)]).flat();
    fake.emit('onImuBatch', { motion, gyro: [], accel: [] });
  }
  expect(service.getSnapshot().imuHz).toBeCloseTo(101.8);
});

test('a desktop without sensors lies still', async () => {
  const { service, batches, calls } = createService();
  fake.hasImu = false;
  service.want(false, true);
  await calls();
  expect(service.getSnapshot().imuRunning).toBe(false);

  device.real = false;
  service.want(false, true);
  await calls();
  vi.advanceTimersByTime(1000);
  const rows = batches.flatMap(({ motion }) => motion);
  expect(rows.length).toBeCloseTo(100, -1);
  expect(rows[0].gravity).toEqual([0, -9.80665, 0]);
  service.want(false, false);
  expect(await calls()).toBe('');
  expect(vi.getTimerCount()).toBe(0);
});
