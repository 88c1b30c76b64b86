import { expect, test } from 'vitest';
import type { GnssRecord, MotionRow } from '../../vehicle/sensors/sensorRecords';
import type { MapMatchRow, NavEstimateRow, RouteRow, RouteStopRow } from '../rows';
import { messagesIn, readLog } from '../testing/readLog';
import {
  ALL_FORMATS,
  APP_STATS,
  CAN_WINDOW,
  GNSS,
  LINK_STATS,
  NAV_ESTIMATE,
  NAV_MAPMATCH,
  NAV_ROUTE,
  NAV_ROUTE_MANEUVER,
  NAV_ROUTE_POINT,
  NAV_ROUTE_PROGRESS,
  NAV_ROUTE_STOP,
  OBD_PID,
} from './ulogRecords';
import { TripLogWriter } from './writer';

const { NaN: none } = Number;
const START = { startUs: 1_000_000, utcUs: 1.7e15, info: { trip_id: 'k7m2qp', build: 3 } };

function createFile(options?: ConstructorParameters<typeof TripLogWriter>[2]) {
  const blocks: Uint8Array[] = [];
  let closed = 0;
  const sink = {
    write: (bytes: Uint8Array) => void blocks.push(bytes),
    close: () => {
      closed++;
    },
  };
  const writer = new TripLogWriter(sink, START, options);
  return { writer, blocks, bytes: () => Buffer.concat(blocks), closed: () => closed };
}

const estimate: NavEstimateRow = {
  timestampUs: 2e6,
  latDeg: 50.4501,
  lonDeg: 30.5234,
  accuracyM: 12.5,
  headingRad: 1.5,
  headingSigmaRad: none,
  speedMps: 14,
  speedScale: 1,
  gnssLagS: 0.5,
  behindUs: -3,
  mode: 'dr',
  source: 'fused',
  trust: 'NO_FIX',
  parkedPose: 'kept',
};
const mapMatch: MapMatchRow = {
  timestampUs: 2e6,
  state: 'multimodal',
  particles: 70_000,
  clusters: 300,
  updateUs: 1499.5,
  updates: { count: 4, totalUs: 6000, maxUs: 5e9 },
  graphBuilt: 1_700_000_000,
  top: [{ weight: 0.75, latDeg: 50, lonDeg: 30, headingRad: -1, spreadM: 8 }],
};
const route: RouteRow = {
  timestampUs: 2e6,
  planId: 70_000,
  reason: 'stop-back',
  status: 'cancelled',
  fromLatDeg: 50,
  fromLonDeg: 30,
  fromHeadingRad: none,
  toLatDeg: 51,
  toLonDeg: 31,
  lengthM: 1000,
  durationS: 60,
  offStartM: 1,
  offEndM: 2,
  states: 5e9,
  tiles: 7,
  planMs: 8,
  wallMs: 9,
  slices: 10,
  points: 11,
  maneuvers: 12,
  graphBuilt: 13,
};
const point = { timestampUs: 2e6, planId: 1, index: 70_000, latDeg: 50, lonDeg: 30 };
const stop: RouteStopRow = { ...point, atM: 100, atS: 10, side: 'right', category: 'parking' };
const fix: GnssRecord = {
  timestampUs: 2e6,
  utcUs: 1.7e15,
  latDeg: 50.4501,
  lonDeg: 30.5234,
  altMslM: 120,
  altEllipsoidM: none,
  hAccM: 4.5,
  vAccM: 8,
  speedMps: 13.5,
  speedAccMps: none,
  courseRad: 0.25,
  courseAccRad: none,
  deliveryDelayUs: 150_000,
  flags: 2,
};
const motion: MotionRow = {
  timestampUs: 2e6,
  gyro: [1, 2, 3],
  userAccel: [4, 5, 6],
  gravity: [7, 8, 9],
  attitude: [1, 0, 0, 0],
};
const window = {
  startUs: 2e6 - 0.4,
  endUs: 2_500_000,
  frames: 40,
  endedItself: true,
  bufferFull: 2,
  bytes: 900,
  other: 3,
  stopMs: null,
  stopRetried: false,
  reopen: 'wildcard' as const,
};
const byHand = (value: unknown) => value as never;

test.each<[string, (writer: TripLogWriter) => void, Record<string, unknown>]>([
  [
    'obd_pid',
    w =>
      w.write(OBD_PID, {
        timestampUs: 2e6,
        latencyUs: 9,
        mode: 1,
        pid: 13,
        status: 0,
        data: [50],
        ecu: 0x18daf110,
        value: 13.5,
      }),
    { latency_us: 9, mode: 1, pid: 13, status: 0, n_bytes: 1, data: [50, 0, 0, 0], ecu: 0xf110, value: 13.5 },
  ],
  [
    'gnss',
    w => w.write(GNSS, fix),
    {
      utc_us: 1.7e15,
      lat_deg: 50.4501,
      lon_deg: 30.5234,
      alt_msl_m: 120,
      alt_ellipsoid_m: none,
      h_acc_m: 4.5,
      v_acc_m: 8,
      speed_mps: 13.5,
      speed_acc_mps: none,
      course_rad: 0.25,
      course_acc_rad: none,
      delivery_delay_us: 150_000,
      flags: 2,
    },
  ],
  [
    'imu_motion',
    w => w.imuMotion(motion),
    { gyro_rad_s: [1, 2, 3], user_accel_m_s2: [4, 5, 6], gravity_m_s2: [7, 8, 9], attitude_q: [1, 0, 0, 0] },
  ],
  ['gyro_raw', w => w.gyroRaw({ timestampUs: 2e6, v: [1, 2, 3] }), { gyro_rad_s: [1, 2, 3] }],
  ['accel_raw', w => w.accelRaw({ timestampUs: 2e6, v: [1, 2, 3] }), { accel_m_s2: [1, 2, 3] }],
  ['engine_state', w => w.engineState(2e6, 3), { state: 3 }],
  ['trip_event', w => w.tripEvent(2e6, 1, 2), { event: 1, reason: 2 }],
  [
    'link_stats',
    w =>
      w.write(LINK_STATS, {
        timestampUs: 2e6,
        speedHz: 2,
        latencyP50Ms: 40,
        latencyP95Ms: none,
        errors: 70_000,
        linkState: 6,
        batteryV: 12.5,
      }),
    {
      speed_hz: 2,
      latency_p50_ms: 40,
      latency_p95_ms: none,
      errors: 65_535,
      link_state: 6,
      battery_v: 12.5,
    },
  ],
  [
    'nav_estimate',
    w => w.write(NAV_ESTIMATE, estimate),
    {
      lat_deg: 50.4501,
      lon_deg: 30.5234,
      accuracy_m: 12.5,
      heading_rad: 1.5,
      heading_sigma_rad: none,
      speed_mps: 14,
      speed_scale: 1,
      gnss_lag_s: 0.5,
      behind_us: 0,
      mode: 2,
      source: 1,
      trust: 3,
      parked_pose: 5,
    },
  ],
  [
    'nav_mapmatch',
    w => w.write(NAV_MAPMATCH, mapMatch),
    {
      state: 3,
      clusters: 255,
      particles: 65_535,
      update_us: 1500,
      update_count: 4,
      update_total_us: 6000,
      update_max_us: 2 ** 32 - 1,
      graph_built: 1_700_000_000,
      weight: [0.75, none, none],
      lat_deg: [50, none, none],
      lon_deg: [30, none, none],
      heading_rad: [-1, none, none],
      spread_m: [8, none, none],
    },
  ],
  [
    'nav_route',
    w => w.write(NAV_ROUTE, route),
    {
      plan_id: 65_535,
      reason: 6,
      status: 5,
      from_lat_deg: 50,
      from_lon_deg: 30,
      from_heading_rad: none,
      to_lat_deg: 51,
      to_lon_deg: 31,
      length_m: 1000,
      duration_s: 60,
      off_start_m: 1,
      off_end_m: 2,
      states: 2 ** 32 - 1,
      tiles: 7,
      plan_ms: 8,
      wall_ms: 9,
      slices: 10,
      points: 11,
      maneuvers: 12,
      graph_built: 13,
    },
  ],
  [
    'nav_route_point',
    w => w.write(NAV_ROUTE_POINT, point),
    { plan_id: 1, index: 65_535, lat_deg: 50, lon_deg: 30 },
  ],
  [
    'nav_route_maneuver',
    w => w.write(NAV_ROUTE_MANEUVER, { ...point, kind: 'stop', exit: 300, atM: 5, turnRad: -1 }),
    { plan_id: 1, index: 65_535, kind: 12, exit: 255, lat_deg: 50, lon_deg: 30, at_m: 5, turn_rad: -1 },
  ],
  [
    'nav_route_progress',
    w =>
      w.write(NAV_ROUTE_PROGRESS, {
        timestampUs: 2e6,
        planId: 1,
        state: 'arrived',
        nextIndex: 2,
        alongM: 3,
        offM: Infinity,
        remainingM: 4,
        remainingS: 5,
        toNextM: 6,
      }),
    {
      plan_id: 1,
      state: 4,
      next_index: 2,
      along_m: 3,
      off_m: none,
      remaining_m: 4,
      remaining_s: 5,
      to_next_m: 6,
    },
  ],
  [
    'can_frame',
    w => w.canFrame({ timestampUs: 2e6, id: 0x18daf110, data: [1, 2, 3, 4, 5, 6, 7, 8, 9] }),
    { id: 0x18daf110, len: 8, data: [1, 2, 3, 4, 5, 6, 7, 8] },
  ],
  [
    'can_window',
    w => w.write(CAN_WINDOW, window),
    {
      duration_us: 500_000,
      frames: 40,
      flags: 3,
      bytes: 900,
      other: 3,
      stop_ms: 65_535,
      reopen: 2,
    },
  ],
  [
    'can_window',
    w =>
      w.write(CAN_WINDOW, { ...window, endedItself: false, bufferFull: 0, stopRetried: true, stopMs: 7e4 }),
    {
      duration_us: 500_000,
      frames: 40,
      flags: 4,
      bytes: 900,
      other: 3,
      stop_ms: 65_534,
      reopen: 2,
    },
  ],
  [
    'app_stats',
    w =>
      w.write(APP_STATS, {
        timestampUs: 2e6,
        footprintMb: 200,
        headroomMb: 900,
        cpuPct: none,
        thermal: 'critical',
        appState: 'background',
        lowPower: true,
      }),
    { footprint_mb: 200, headroom_mb: 900, cpu_pct: none, thermal: 3, app_state: 2, flags: 1 },
  ],
  [
    'nav_route_stop',
    w => w.write(NAV_ROUTE_STOP, stop),
    { plan_id: 1, index: 65_535, lat_deg: 50, lon_deg: 30, at_m: 100, at_s: 10, side: 2, category: 6 },
  ],
])('%s reads back', async (name, write, fields) => {
  const { writer, bytes } = createFile();
  write(writer);
  writer.close();
  const [row] = (await readLog(bytes())).rows(name);
  expect(row).toEqual({ timestamp: 2e6, ...fields });
});

test('a word that no table knows is 255, or 0 where that means nothing special', async () => {
  const { writer, bytes } = createFile();
  writer.write(NAV_ESTIMATE, { ...estimate, trust: byHand('SHAKY') });
  writer.write(NAV_ROUTE_STOP, { ...stop, side: byHand(undefined), category: byHand('museum') });
  writer.close();
  const log = await readLog(bytes());
  expect(log.rows('nav_estimate')[0].trust).toBe(255);
  expect(log.rows('nav_route_stop')[0]).toMatchObject({ side: 0, category: 0 });
});

test('a file begins with all that its records need', async () => {
  const { writer, bytes } = createFile();
  const messages = messagesIn(bytes());
  expect(messages.map(({ type }) => type).join('')).toBe(`BIII${'F'.repeat(20)}${'A'.repeat(20)}DS`);
  const subscribed = messages.filter(({ type }) => type === 'A').map(({ payload }) => Buffer.from(payload));
  expect(subscribed.map(payload => [payload.readUInt16LE(1), payload.toString('utf8', 3)])).toEqual(
    ALL_FORMATS.map(({ name }, id) => [id, name]),
  );
  expect([ALL_FORMATS[10].name, ALL_FORMATS[18].name, ALL_FORMATS[19].name]).toEqual([
    'mag_raw',
    'app_stats',
    'nav_route_stop',
  ]);
  const { info, rows } = await readLog(bytes());
  expect(info).toEqual({ zel_log_ver: 1, trip_id: 'k7m2qp', build: 3 });
  expect(rows('time_sync')).toEqual([{ timestamp: 1_000_000, utc_us: 1.7e15 }]);
  expect(writer.bytesWritten).toBe(bytes().length);
});

test('blocks leave once a second, or sooner when much is waiting', async () => {
  const { writer, blocks, bytes, closed } = createFile();
  const waitsAfter = (nowUs: number) => {
    const before = blocks.length;
    writer.tick(nowUs, 1.7e15 + nowUs);
    return blocks.length === before;
  };
  expect(waitsAfter(2_500_000)).toBe(true); // nothing to write
  writer.write(GNSS, fix);
  expect(waitsAfter(3_400_000)).toBe(true);
  expect(waitsAfter(3_500_000)).toBe(false);
  for (let i = 0; i < 1100; i++) writer.imuMotion(motion);
  expect(waitsAfter(3_700_000)).toBe(false);
  expect(waitsAfter(61_000_000)).toBe(false); // the clocks are paired again
  writer.write(GNSS, fix);
  writer.close();
  writer.close();
  writer.tick(99_000_000, 0);
  expect(closed()).toBe(1);
  const { rows } = await readLog(bytes());
  expect(rows('gnss')).toHaveLength(2);
  expect(rows('time_sync').map(row => row.timestamp)).toEqual([1_000_000, 61_000_000]);
});

test('late ticks cost motion samples and CAN frames only, and the gap is marked', async () => {
  const { writer, bytes } = createFile({ maxBufferBytes: 100 });
  const frame = (timestampUs: number) => writer.canFrame({ timestampUs, id: 1, data: [] });
  writer.write(GNSS, fix);
  writer.write(GNSS, fix);
  writer.imuMotion({ ...motion, timestampUs: 10_000_000 });
  frame(10_500_000);
  writer.write(GNSS, fix);
  writer.flush();
  frame(12_000_000);
  frame(12_100_000);
  writer.close();
  const messages = messagesIn(bytes());
  expect(messages.map(({ type }) => type).join('')).toMatch(/DS(DDDS)(ODDS)$/);
  expect(Buffer.from(messages.find(({ type }) => type === 'O')!.payload).readUInt16LE()).toBe(2000);
});

test('the file is let go of when the disk is full', () => {
  let isFull = false;
  let closed = 0;
  const sink = {
    write() {
      if (isFull) throw new Error('no space left on the device');
    },
    close: () => {
      closed++;
    },
  };
  const writer = new TripLogWriter(sink, START);
  isFull = true;
  writer.write(GNSS, fix);
  expect(() => writer.close()).toThrow('no space');
  writer.close();
  expect(closed).toBe(1);
});
