import { device } from '../../platform/device';
import { Emitter } from '../../platform/emitter';
import { reasonOf } from '../../platform/errors';
import { sensorCapture } from '../../platform/modules/sensorCapture';
import { decodeImuBatch, toGnssRecord } from './decode';
import { RateMeter } from './rateMeter';
import type { GnssRecord, ImuBatch } from './sensorRecords';
import { startStillPhone } from './stillPhone';

export const IMU_RATE_HZ = 100;
const IMU_BATCH_MS = 100;
const ROWS_PER_BATCH = (IMU_RATE_HZ * IMU_BATCH_MS) / 1000;
/** Read by the hundred, motion samples cost far less. Whoever collects them does so before this has passed. */
const RESTING_BATCH_MS = 2500;
const IMU_RATE_SHOWN_EVERY_US = 1_000_000;

export interface SensorSnapshot {
  /** As the platform names it; null until known. */
  permission: string | null;
  gnssRunning: boolean;
  imuRunning: boolean;
  /** Measured; 0 when stopped. */
  gnssHz: number;
  imuHz: number;
  lastFix: GnssRecord | null;
  lastError: string | null;
}

/**
 * The phone's fixes and motion samples. Each owner says what it wants; a sensor runs while anybody wants it.
 */
export class SensorService {
  readonly gnss = new Emitter<[GnssRecord]>();
  readonly imu = new Emitter<[ImuBatch]>();

  private readonly changes = new Emitter<[]>();
  private snapshot: SensorSnapshot = {
    permission: null,
    gnssRunning: false,
    imuRunning: false,
    gnssHz: 0,
    imuHz: 0,
    lastFix: null,
    lastError: null,
  };
  private readonly owners = new Map<string, { gnss: boolean; imu: boolean }>();
  private wanted = { gnss: false, imu: false };
  /** Starts and stops go one after another. */
  private steps: Promise<void> = Promise.resolve();
  private readonly gnssRate = new RateMeter();
  private readonly imuRate = new RateMeter();
  private imuRateShownUs = 0;
  private stopStillPhone: (() => void) | null = null;

  constructor() {
    sensorCapture.addListener('onGnss', fix => this.onFix(toGnssRecord(fix, device.real)));
    sensorCapture.addListener('onGnssError', ({ message }) => this.update({ lastError: message }));
    sensorCapture.addListener('onImuBatch', batch => this.onImu(decodeImuBatch(batch)));
    sensorCapture.addListener('onAuthorization', ({ location }) => {
      this.update({ permission: location });
      // The fixes ended with the permission, and come back only after a new start.
      this.steps = this.steps.then(() => this.guard(this.startGnss));
    });
    sensorCapture.getPermissions().then(
      ({ location }) => this.update({ permission: location }),
      error => console.warn('location permission unknown', error),
    );
  }

  getSnapshot = (): SensorSnapshot => this.snapshot;

  /** The listener is called after every change of the snapshot. */
  subscribe = (listener: () => void): (() => void) => this.changes.on(listener);

  /** Replaces the owner's earlier wish. Asking again tries a start anew that failed. */
  want(gnss: boolean, imu: boolean, owner = 'recorder'): void {
    this.owners.set(owner, { gnss, imu });
    const wishes = [...this.owners.values()];
    const wanted = { gnss: wishes.some(wish => wish.gnss), imu: wishes.some(wish => wish.imu) };
    const { gnssRunning, imuRunning } = this.snapshot;
    const isSame = wanted.gnss === this.wanted.gnss && wanted.imu === this.wanted.imu;
    if (isSame && wanted.gnss === gnssRunning && wanted.imu === imuRunning) return;
    this.wanted = wanted;
    // Each step reads what is wanted when it runs. The halves fail apart: jammed satellites must not cost the
    // motion sensors, which then matter most.
    this.steps = this.steps.then(() => this.guard(this.applyGnss)).then(() => this.guard(this.applyImu));
  }

  /** Hands over the motion samples so far. While nothing moves, further ones wait until they are collected again. */
  collectImu(isAtRest: boolean): void {
    sensorCapture.collectImu?.(isAtRest ? RESTING_BATCH_MS : IMU_BATCH_MS);
  }

  async requestPermission(): Promise<string> {
    const permission = await sensorCapture.requestLocationPermission();
    this.update({ permission });
    return permission;
  }

  private async guard(step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.update({ lastError: reasonOf(error) });
    }
  }

  private readonly startGnss = async (): Promise<void> => {
    if (!this.wanted.gnss) return;
    const started = await sensorCapture.startGnss();
    this.update({ gnssRunning: started, lastError: started ? null : 'location permission missing' });
  };

  private readonly applyGnss = async (): Promise<void> => {
    const { gnssRunning } = this.snapshot;
    if (this.wanted.gnss && !gnssRunning) {
      await this.startGnss();
    } else if (!this.wanted.gnss && gnssRunning) {
      await sensorCapture.stopGnss();
      this.gnssRate.reset();
      this.update({ gnssRunning: false, gnssHz: 0 });
    }
  };

  private readonly applyImu = async (): Promise<void> => {
    const { imuRunning } = this.snapshot;
    if (this.wanted.imu && !imuRunning) {
      const options = { rateHz: IMU_RATE_HZ, raw: false, batchMs: IMU_BATCH_MS, magRateHz: 0 };
      const started = await sensorCapture.startImu(options);
      if (!started && !device.real) {
        this.stopStillPhone = startStillPhone(motion => this.onImu({ motion, gyro: [], accel: [] }));
      }
      this.update({ imuRunning: started || this.stopStillPhone !== null });
    } else if (!this.wanted.imu && imuRunning) {
      if (this.stopStillPhone) this.stopStillPhone();
      else await sensorCapture.stopImu();
      this.stopStillPhone = null;
      this.imuRate.reset();
      this.update({ imuRunning: false, imuHz: 0 });
    }
  };

  private onFix(record: GnssRecord): void {
    this.gnssRate.add(record.timestampUs);
    this.gnss.emit(record);
    this.update({ lastFix: record, gnssHz: this.gnssRate.hz(), lastError: null });
  }

  private onImu(batch: ImuBatch): void {
    const lastUs = batch.motion.at(-1)?.timestampUs ?? 0;
    // As if all came at their usual pace.
    for (let from = 0; from < batch.motion.length; from += ROWS_PER_BATCH) {
      const to = Math.min(from + ROWS_PER_BATCH, batch.motion.length);
      this.imuRate.add(batch.motion[to - 1].timestampUs, to - from);
    }
    this.imu.emit(batch);
    if (lastUs - this.imuRateShownUs <= IMU_RATE_SHOWN_EVERY_US) return;
    this.imuRateShownUs = lastUs;
    this.update({ imuHz: this.imuRate.hz() });
  }

  private update(patch: Partial<SensorSnapshot>): void {
    this.snapshot = { ...this.snapshot, ...patch };
    this.changes.emit();
  }
}
