import type { NavInput } from '../../nav/mapmatch/host/navigatorHost';
import type { ImuSample } from '../../nav/mapmatch/imu';
import type { NavFix, NavSpeed } from '../../nav/mapmatch/inputs';
import type { MotionTotals } from '../../nav/mapmatch/phoneMotion';
import { isSatelliteRecord, mapFixToPosition } from '../../triplog/satelliteFix';
import type { SpeedSample } from '../../vehicle/obd/samples';
import { GNSS_FLAGS, type GnssRecord, type MotionRow } from '../../vehicle/sensors/sensorRecords';
import type { RawFix } from './shownPosition';

/*
 * The one place where the records of the sensors, in which NaN means unknown, become inputs of the navigator, in
 * which unknown values are absent.
 */

/** A fix in every form that the service needs. */
export interface TakenFix {
  record: GnssRecord;
  /** Null when the navigator can do nothing with it. */
  nav: NavFix | null;
  raw: RawFix;
  isSatellite: boolean;
  /** What the phone had felt by then. */
  felt: MotionTotals;
}

export function takeFix(record: GnssRecord, felt: MotionTotals): TakenFix {
  const { lat, lon, accuracyM, timestamp } = mapFixToPosition(record);
  return {
    record,
    nav: toNavFix(record),
    raw: { lat, lon, accuracyM, timestamp },
    isSatellite: isSatelliteRecord(record),
    felt,
  };
}

export function isSimulated({ flags }: GnssRecord): boolean {
  return (flags & GNSS_FLAGS.simulated) !== 0;
}

/** Only satellites measure a speed, so only their fixes keep one. */
export function toNavFix(record: GnssRecord): NavFix | null {
  const { timestampUs, latDeg, lonDeg, hAccM, speedMps, speedAccMps, courseRad, courseAccRad } = record;
  const isUsable = Number.isFinite(hAccM) && Number.isFinite(latDeg) && Number.isFinite(lonDeg);
  if (isSimulated(record) || !isUsable) return null;
  const fix: NavFix = { tUs: timestampUs, lat: latDeg, lon: lonDeg, hAccM };
  if (isSatelliteRecord(record)) fix.speedMps = speedMps;
  if (Number.isFinite(speedAccMps)) fix.speedAccMps = speedAccMps;
  if (Number.isFinite(courseRad)) fix.courseRad = courseRad;
  if (Number.isFinite(courseAccRad)) fix.courseAccRad = courseAccRad;
  return fix;
}

export function toImuSample({ timestampUs, gyro, gravity, userAccel }: MotionRow): ImuSample {
  return { tUs: timestampUs, gyro, gravity, userAccel };
}

export function toNavSpeed({ tUs, speedMps, raw, source, noGear }: SpeedSample): NavSpeed {
  const speed: NavSpeed = { tUs, speedMps, rawKph: raw };
  if (source) speed.source = source;
  if (noGear) speed.noGear = noGear;
  return speed;
}

/** Inputs that wait to be put in order of time. A fix keeps the form in which the dot may show it. */
export type QueuedInput = NavInput & { taken?: TakenFix };

/**
 * Measurements reach the service late and out of order, each kind by its own delay. They wait here until everything
 * of their time has arrived.
 */
export class InputQueue {
  private waiting: QueuedInput[] = [];

  get isEmpty(): boolean {
    return this.waiting.length === 0;
  }

  get hasFix(): boolean {
    return this.waiting.some(input => 'fix' in input);
  }

  add(input: QueuedInput): void {
    this.waiting.push(input);
  }

  /** Takes everything up to that time, in order; inputs of one time stay as they came. */
  takeUntil(tUs: number): QueuedInput[] {
    this.waiting.sort((a, b) => a.tUs - b.tUs);
    let count = this.waiting.length;
    while (count > 0 && this.waiting[count - 1].tUs > tUs) count--;
    return this.waiting.splice(0, count);
  }

  clear(): void {
    this.waiting = [];
  }
}
