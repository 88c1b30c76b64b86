/** Bits of `GnssRecord.flags`; trip files store them as they are. */
export const GNSS_FLAGS = { simulated: 1, fromAccessory: 2 } as const;

/** One fix of the phone. Values the platform did not give are NaN. */
export interface GnssRecord {
  /** Monotonic microseconds. */
  timestampUs: number;
  /** UTC microseconds. */
  utcUs: number;
  latDeg: number;
  lonDeg: number;
  altMslM: number;
  altEllipsoidM: number;
  hAccM: number;
  vAccM: number;
  /** A finite speed marks a satellite fix; fixes from Wi-Fi and cells have none. */
  speedMps: number;
  speedAccMps: number;
  /** Clockwise from north. */
  courseRad: number;
  courseAccRad: number;
  /** The fix's age when it reached the app. */
  deliveryDelayUs: number;
  flags: number;
}

export type Vector3 = [x: number, y: number, z: number];

/** One motion sample in the phone's axes: x to its right edge, y to its upper edge, z out of the screen. */
export interface MotionRow {
  timestampUs: number;
  /** rad/s */
  gyro: Vector3;
  /** m/s², without gravity */
  userAccel: Vector3;
  /** m/s², pointing to the ground */
  gravity: Vector3;
  /** Quaternion, scalar first. */
  attitude: [w: number, x: number, y: number, z: number];
}

export interface RawRow {
  timestampUs: number;
  v: Vector3;
}

/** The motion samples of one delivery, about 100 ms of them. */
export interface ImuBatch {
  motion: MotionRow[];
  /** Raw gyroscope (rad/s) and accelerometer (m/s²) rows; usually empty. */
  gyro: RawRow[];
  accel: RawRow[];
}
