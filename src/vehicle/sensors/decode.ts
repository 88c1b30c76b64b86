import type { GnssFix, SensorCaptureEvents } from '../../platform/modules/sensorCapture';
import { GNSS_FLAGS, type GnssRecord, type ImuBatch, type RawRow, type Vector3 } from './sensorRecords';

/** Numbers per row: time, gyro, user acceleration, gravity, attitude. */
export const MOTION_ROW = 14;
/** Time and three axes. */
export const RAW_ROW = 4;

/** Emulators mark every fix as simulated, so the mark counts only on a real phone. */
export function toGnssRecord(fix: GnssFix, isRealPhone: boolean): GnssRecord {
  const {
    altMsl = Number.NaN,
    altEllipsoid = Number.NaN,
    hAcc = Number.NaN,
    vAcc = Number.NaN,
    speed = Number.NaN,
    speedAcc = Number.NaN,
    courseRad = Number.NaN,
    courseAccRad = Number.NaN,
  } = fix;
  return {
    timestampUs: Math.round(fix.tUs),
    utcUs: Math.round(fix.utcUs),
    latDeg: fix.lat,
    lonDeg: fix.lon,
    altMslM: altMsl,
    altEllipsoidM: altEllipsoid,
    hAccM: hAcc,
    vAccM: vAcc,
    speedMps: speed,
    speedAccMps: speedAcc,
    courseRad,
    courseAccRad,
    deliveryDelayUs: Math.round(fix.deliveryDelayUs),
    flags:
      (fix.simulated && isRealPhone ? GNSS_FLAGS.simulated : 0) |
      (fix.fromAccessory ? GNSS_FLAGS.fromAccessory : 0),
  };
}

/** An incomplete last row is dropped. */
export function decodeImuBatch({ motion, gyro, accel }: SensorCaptureEvents['onImuBatch']): ImuBatch {
  return {
    motion: rows(motion, MOTION_ROW, i => ({
      timestampUs: Math.round(motion[i]),
      gyro: vector(motion, i + 1),
      userAccel: vector(motion, i + 4),
      gravity: vector(motion, i + 7),
      attitude: [motion[i + 10], motion[i + 11], motion[i + 12], motion[i + 13]],
    })),
    gyro: rawRows(gyro),
    accel: rawRows(accel),
  };
}

function rawRows(list: number[]): RawRow[] {
  return rows(list, RAW_ROW, i => ({ timestampUs: Math.round(list[i]), v: vector(list, i + 1) }));
}

function rows<Row>(list: number[], length: number, read: (at: number) => Row): Row[] {
  return Array.from({ length: Math.floor(list.length / length) }, (_, row) => read(row * length));
}

function vector(list: number[], at: number): Vector3 {
  return [list[at], list[at + 1], list[at + 2]];
}
