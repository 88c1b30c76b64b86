import type { Events } from './events';

/** One fix. Unknown values are left out, never 0 or -1: a present `speed` marks a satellite fix. */
export interface GnssFix {
  /** Monotonic microseconds. */
  tUs: number;
  utcUs: number;
  /** The fix's age when it was raised. */
  deliveryDelayUs: number;
  lat: number;
  lon: number;
  /** Metres, as are the accuracies. */
  altMsl?: number;
  altEllipsoid?: number;
  hAcc?: number;
  vAcc?: number;
  /** m/s */
  speed?: number;
  speedAcc?: number;
  /** Clockwise from north. */
  courseRad?: number;
  courseAccRad?: number;
  simulated?: boolean;
  fromAccessory?: boolean;
}

export interface SensorCaptureEvents {
  onGnss: GnssFix;
  onGnssError: { message: string };
  /**
   * Flat rows. `motion`: time µs, gyro x y z (rad/s), user acceleration x y z and gravity x y z (m/s²), attitude
   * w x y z. `gyro` and `accel`: time and x y z. Device axes; gravity points to the ground, so a phone lying
   * face up reads 0, 0, -9.81.
   */
  onImuBatch: { motion: number[]; gyro: number[]; accel: number[] };
  onAuthorization: { location: string };
  /** The level may be empty. */
  onMemoryWarning: { level: string };
  onDisplayRotation: { degrees: number };
}

export interface ImuOptions {
  rateHz: number;
  /** Asks for the raw gyroscope and accelerometer rows, too. */
  raw: boolean;
  batchMs: number;
  /** 0: no magnetometer. */
  magRateHz: number;
}

/** What the last `processStats` of the run before this one stored. */
export interface PreviousRun {
  wallMs: number;
  appState: string;
  context: string;
  footprintMb: number;
  headroomMb: number;
  thermal: string;
  memoryWarnings: number;
  /** When the system announced the end; absent when it did not. */
  willTerminateWallMs?: number;
}

export interface LaunchInfo {
  wallMs: number;
  uptimeUs: number;
  inBackground: boolean;
  reasons: string[];
  previous: PreviousRun | null;
}

export interface ProcessStats {
  footprintMb: number;
  headroomMb: number;
  /** Processor time so far. */
  cpuS: number;
  thermal: string;
  lowPower: boolean;
}

export type HealthReport =
  | {
      kind: 'exits';
      fromMs: number;
      toMs: number;
      foreground: Record<string, number>;
      background: Record<string, number>;
    }
  | {
      kind: 'crash';
      atMs: number;
      signal?: string;
      exceptionType?: string;
      exceptionCode?: string;
      terminationReason?: string;
      build?: string;
    }
  | { kind: 'hang'; atMs: number; seconds: number }
  | { kind: 'cpu'; atMs: number; cpuSeconds: number; sampledSeconds: number }
  | {
      kind: 'exit';
      atMs: number;
      reason: string;
      importance: string;
      pssMb?: number;
      rssMb?: number;
      description?: string;
    };

export interface SensorCapture extends Events<SensorCaptureEvents> {
  nowUs(): number;
  getPermissions(): Promise<{ location: string }>;
  requestLocationPermission(): Promise<string>;
  /** False: no permission. */
  startGnss(): Promise<boolean>;
  stopGnss(): Promise<void>;
  /** False: no usable sensor. */
  startImu(options: ImuOptions): Promise<boolean>;
  stopImu(): Promise<void>;
  /** Raises what waits of the motion samples, and has them come in batches of another length from now on. */
  collectImu?(batchMs: number): void;
  /** 0, 90, 180 or 270. */
  displayRotation?(): number;
  launchInfo(): LaunchInfo;
  processStats(appState: string, context: string): Promise<ProcessStats>;
  /** Each report is handed over once. */
  takeHealthReports(): HealthReport[];
  /** Whether a session that keeps fixes coming in the background is now held. */
  setLocationSession(on: boolean): Promise<boolean>;
  startTripService?(title: string, text: string, channel: string, gpsText: string): Promise<boolean>;
  updateTripService?(title: string, text: string, channel: string): boolean;
  stopTripService?(): void;
  tripServiceHasLocation?(): boolean;
  /** Ends the app as the system would. */
  simulateSystemKill(): void;
}
