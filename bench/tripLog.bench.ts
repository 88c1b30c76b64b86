/** What recording costs while driving, and what packing all trips does to guidance and voice. */
import type { NavEstimateRow } from '../src/triplog/rows';
import { NAV_ESTIMATE } from '../src/triplog/ulog/ulogRecords';
import { TripLogWriter } from '../src/triplog/ulog/writer';
import { crc32 } from '../src/triplog/zip';
import type { MotionRow } from '../src/vehicle/sensors/sensorRecords';
import { onPage } from './onPage';
import { table } from './table';

const MIB = 1024 * 1024;
const MINUTE_S = 60;
const PER_SECOND = { motion: 100, can: 400, nav: 10 };
const CHECKED_MIB = 1024;
const TRIPS = 8;
const TRIP_MIB = 32;

export default async function recording(): Promise<void> {
  minuteOfRecording();
  checksum();
  await archive();
}

function minuteOfRecording(): void {
  recordMinute();
  const { ms, bytes } = recordMinute();
  table(
    `A minute of recording: ${Object.values(PER_SECOND).join(', ')} motion, CAN and navigation rows a second`,
    [
      {
        took: `${ms.toFixed(0)} ms`,
        'of one core': `${((100 * ms) / (MINUTE_S * 1000)).toFixed(2)} %`,
        file: `${(bytes / 1e6).toFixed(1)} MB`,
      },
    ],
  );
}

function recordMinute(): { ms: number; bytes: number } {
  const start = performance.now();
  const writer = new TripLogWriter({ write() {}, close() {} }, { startUs: 0, utcUs: 0, info: {} });
  const motion: MotionRow = {
    timestampUs: 0,
    gyro: [0.1, 0.2, 0.3],
    userAccel: [1, 2, 3],
    gravity: [0, 0, -9.81],
    attitude: [1, 0, 0, 0],
  };
  const data = [1, 2, 3, 4, 5, 6, 7, 8];
  const estimate: NavEstimateRow = {
    timestampUs: 0,
    latDeg: 50.45,
    lonDeg: 30.52,
    accuracyM: 5,
    headingRad: 1,
    headingSigmaRad: 0.1,
    speedMps: 14,
    speedScale: 1,
    gnssLagS: 0.3,
    behindUs: 300_000,
    mode: 'dr',
    source: 'dr',
    trust: 'TRUSTED',
    parkedPose: 'none',
  };
  const each = (count: number, startUs: number, write: (timestampUs: number) => void) => {
    for (let i = 0; i < count; i++) write(startUs + (i * 1e6) / count);
  };
  for (let second = 0; second < MINUTE_S; second++) {
    const startUs = second * 1e6;
    each(PER_SECOND.motion, startUs, timestampUs => writer.imuMotion({ ...motion, timestampUs }));
    each(PER_SECOND.can, startUs, timestampUs => writer.canFrame({ timestampUs, id: 0x215, data }));
    each(PER_SECOND.nav, startUs, timestampUs => writer.write(NAV_ESTIMATE, { ...estimate, timestampUs }));
    writer.tick(startUs + 1e6, startUs);
  }
  writer.close();
  return { ms: performance.now() - start, bytes: writer.bytesWritten };
}

function checksum(): void {
  const block = Uint8Array.from({ length: MIB }, (_, i) => (i * i) >> 3);
  const run = (blocks: number) => {
    const start = performance.now();
    let crc = 0;
    for (let i = 0; i < blocks; i++) crc = crc32(block, crc);
    return performance.now() - start;
  };
  run(32);
  const speed = (CHECKED_MIB * MIB) / 1e3 / run(CHECKED_MIB);
  table('Checksum over 1 GB', [{ speed: `${speed.toFixed(0)} MB/s` }]);
}

/** In a real browser, whose disk takes its time while the page goes on. */
function archive(): Promise<void> {
  return onPage('tripLog', {}, async page => {
    const packed = await page.evaluate(
      ({ trips, bytes }) => {
        for (let i = 0; i < trips; i++) tripLog.writeTrip(`${i}.ulg`, bytes);
        return tripLog.archive();
      },
      { trips: TRIPS, bytes: TRIP_MIB * MIB },
    );
    table(`Packing ${TRIPS} trips of ${TRIP_MIB} MB in the browser`, [
      {
        took: `${packed.tookMs.toFixed(0)} ms`,
        'turns taken by others': packed.turns,
        'longest wait for one': `${packed.longestMs.toFixed(1)} ms`,
        '99 % within': `${packed.p99Ms.toFixed(1)} ms`,
      },
    ]);
  });
}
