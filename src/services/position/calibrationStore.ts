import type { Vector } from '../../nav/geo/vector';
import type { GnssLagEstimate } from '../../nav/mapmatch/gnssLag';
import type { NavPose } from '../../nav/mapmatch/navigator/navRecords';
import type { KvStore } from '../../platform/kvStore';
import type { PhoneMount } from './phoneOnly/phoneMount';

export const CALIBRATION_KEY = 'nav.calibration';
/** The last pose of each car. */
export const PARKED_POSES_KEY = 'nav.parkedPoses';
/** The one pose that earlier versions kept. Only read, and only while the key above has never been written. */
export const PARKED_POSE_KEY = 'nav.parkedPose';
export const MANUAL_POSITION_KEY = 'nav.manualPosition';

/** Where a car was left or last seen under way. With a speed it is a drive pose, without one the car stood. */
export interface StoredPose extends NavPose {
  /** The car's key: its VIN, or what stands in for one. */
  vin: string;
  /** UTC ms. */
  savedAt: number;
  /** The engine ran, as at a light: the car may have driven on since. */
  engineRan?: true;
}

/** The car's place as the driver gave it. Times are UTC ms. */
export interface ManualPosition {
  lat: number;
  lon: number;
  headingRad: number;
  placedAt: number;
  confirmedAt: number;
  /** How far the car may have come since it was last known to stand there. */
  drivenM?: number;
}

/** Fixes lag differently on every phone model and system version. */
export interface PhoneIdentity {
  model: string;
  os: string;
}

interface Saved {
  savedAt: number;
}
type PerCar<Value> = Record<string, (Value & Saved) | undefined>;
type StoredLag = GnssLagEstimate & PhoneIdentity & Saved;

interface Calibration {
  gnssLag?: StoredLag;
  gyroRest?: { reads: Vector } & PhoneIdentity & Saved;
  speedScaleByVin?: PerCar<{ ks: number; ksVar: number }>;
  wheelYawByVin?: PerCar<{ tyre: number; tyreSigma: number }>;
  phoneMountByCar?: PerCar<{ mount: PhoneMount }>;
}

const SPEED_SCALE = { min: 0.85, max: 1.15, maxVar: 1e-4, agedByVar: 1e-4 };
const WHEEL_YAW = { maxTyre: 0.005, minLearnedS: 60, agedBySigma: 0.0005 };

/**
 * What the position service remembers between runs of the app: what it learnt of the phone and of each car, where each
 * car was left, and where the driver put it. What is stored is tested before it is used.
 */
export class CalibrationStore {
  private writeFails = false;

  constructor(
    private readonly store: KvStore,
    private readonly phone: PhoneIdentity,
  ) {}

  /** A lag learnt on another phone or system version is removed. */
  gnssLag(): StoredLag | null {
    const { gnssLag, ...rest } = this.calibration();
    if (!gnssLag) return null;
    if (this.isThisPhone(gnssLag) && Number.isFinite(gnssLag.lagS)) return gnssLag;
    this.write(CALIBRATION_KEY, rest);
    return null;
  }

  /** False when the same lag is stored already. */
  saveGnssLag(estimate: GnssLagEstimate, savedAt = Date.now()): boolean {
    const calibration = this.calibration();
    const { gnssLag: old } = calibration;
    const { lagS, windows } = estimate;
    if (old && this.isThisPhone(old) && old.lagS === lagS && old.windows === windows) return false;
    const { model, os } = this.phone;
    this.write(CALIBRATION_KEY, { ...calibration, gnssLag: { ...estimate, model, os, savedAt } });
    return true;
  }

  /** What the gyro of this phone reads at rest; null while nothing is known of it. */
  gyroRest(): Vector | null {
    const { gyroRest } = this.calibration();
    return gyroRest && this.isThisPhone(gyroRest) && isVector(gyroRest.reads) ? gyroRest.reads : null;
  }

  saveGyroRest(reads: Vector, savedAt = Date.now()): void {
    if (this.gyroRest()?.every((part, i) => part === reads[i])) return;
    const { model, os } = this.phone;
    this.write(CALIBRATION_KEY, { ...this.calibration(), gyroRest: { reads, model, os, savedAt } });
  }

  /** A stored scale is a little less certain than it was: tyres wear and are changed. */
  speedScale(car: string): { ks: number; ksVar: number } | null {
    const entry = this.calibration().speedScaleByVin?.[car];
    if (!entry || !isPlausibleScale(entry.ks) || !(entry.ksVar >= 0)) return null;
    return { ks: entry.ks, ksVar: entry.ksVar + SPEED_SCALE.agedByVar };
  }

  /** False for a scale that is not certain or not plausible. */
  saveSpeedScale(car: string, ks: number, ksVar: number, savedAt = Date.now()): boolean {
    if (!(ksVar <= SPEED_SCALE.maxVar) || !isPlausibleScale(ks)) return false;
    this.saveForCar('speedScaleByVin', car, { ks, ksVar, savedAt });
    return true;
  }

  wheelYaw(car: string): { tyre: number; tyreSigma: number } | null {
    const entry = this.calibration().wheelYawByVin?.[car];
    if (!entry || !isPlausibleTyre(entry)) return null;
    return { tyre: entry.tyre, tyreSigma: Math.hypot(entry.tyreSigma, WHEEL_YAW.agedBySigma) };
  }

  /** False for what was learnt too briefly or is not plausible. */
  saveWheelYaw(
    car: string,
    { tyre, tyreSigma, learnedS }: { tyre: number; tyreSigma: number; learnedS: number },
    savedAt = Date.now(),
  ): boolean {
    if (!(learnedS >= WHEEL_YAW.minLearnedS) || !isPlausibleTyre({ tyre, tyreSigma })) return false;
    this.saveForCar('wheelYawByVin', car, { tyre, tyreSigma, savedAt });
    return true;
  }

  phoneMount(car: string): PhoneMount | null {
    const mount = this.calibration().phoneMountByCar?.[car]?.mount;
    if (!mount || !isVector(mount.up) || !isVector(mount.left)) return null;
    return areNumbers(mount.agreement, mount.turnS, mount.absPerS) ? mount : null;
  }

  savePhoneMount(car: string, mount: PhoneMount, savedAt = Date.now()): void {
    this.saveForCar('phoneMountByCar', car, { mount, savedAt });
  }

  parkedPose(car: string): StoredPose | null {
    const pose = this.poses()[car];
    if (!pose || !areNumbers(pose.lat, pose.lon, pose.headingRad)) return null;
    return pose.speedMps === undefined || areNumbers(pose.speedMps) ? pose : null;
  }

  saveParkedPose(car: string, pose: NavPose, savedAt = Date.now()): void {
    this.write(PARKED_POSES_KEY, { ...this.poses(), [car]: { ...pose, vin: car, savedAt } });
  }

  clearParkedPose(car: string): void {
    const { [car]: _, ...others } = this.poses();
    this.write(PARKED_POSES_KEY, others);
  }

  manualPosition(): ManualPosition | null {
    const position = this.store.getJson<ManualPosition>(MANUAL_POSITION_KEY);
    if (!position) return null;
    const { lat, lon, headingRad, placedAt, confirmedAt, drivenM = 0 } = position;
    return areNumbers(lat, lon, headingRad, placedAt, confirmedAt, drivenM) ? position : null;
  }

  saveManualPosition(position: ManualPosition | null): void {
    this.write(MANUAL_POSITION_KEY, position);
  }

  /** Hands over what was kept under one key to another; of two entries the newer one stays. */
  moveCar(from: string, to: string): void {
    if (from === to) return;
    const calibration = this.calibration();
    this.write(CALIBRATION_KEY, {
      ...calibration,
      speedScaleByVin: moved(calibration.speedScaleByVin, from, to),
      wheelYawByVin: moved(calibration.wheelYawByVin, from, to),
      phoneMountByCar: moved(calibration.phoneMountByCar, from, to),
    });
    const poses = this.poses();
    if (!poses[from]) return;
    const after = moved(poses, from, to)!;
    this.write(PARKED_POSES_KEY, { ...after, [to]: { ...after[to], vin: to } });
  }

  /** What is stored, untested, for the trip log: of the phone and the driver, or of one car. */
  snapshot(car: string | null): Record<string, unknown> {
    const { gnssLag = null, speedScaleByVin, wheelYawByVin } = this.calibration();
    if (car === null) return { gnssLag, manualPosition: this.manualPosition() };
    return {
      vin: car,
      parkedPose: this.poses()[car] ?? null,
      speedScale: speedScaleByVin?.[car] ?? null,
      wheelYaw: wheelYawByVin?.[car] ?? null,
    };
  }

  private calibration(): Calibration {
    return this.store.getJson<Calibration>(CALIBRATION_KEY) ?? {};
  }

  private poses(): Record<string, StoredPose | undefined> {
    const poses = this.store.getJson<Record<string, StoredPose>>(PARKED_POSES_KEY);
    if (poses) return poses;
    const single = this.store.getJson<StoredPose>(PARKED_POSE_KEY);
    return single?.vin ? { [single.vin]: single } : {};
  }

  private isThisPhone({ model, os }: PhoneIdentity): boolean {
    return model === this.phone.model && os === this.phone.os;
  }

  private saveForCar<Kind extends Exclude<keyof Calibration, 'gnssLag' | 'gyroRest'>>(
    kind: Kind,
    car: string,
    entry: NonNullable<Calibration[Kind]>[string],
  ): void {
    const calibration = this.calibration();
    this.write(CALIBRATION_KEY, { ...calibration, [kind]: { ...calibration[kind], [car]: entry } });
  }

  /** A full disk costs what would have been remembered, never the position itself. */
  private write(key: string, value: unknown): void {
    try {
      this.store.setJson(key, value);
      this.writeFails = false;
    } catch (error) {
      if (!this.writeFails) console.warn(`${key} not saved`, error);
      this.writeFails = true;
    }
  }
}

function moved<Entry extends Saved>(
  entries: Record<string, Entry | undefined> | undefined,
  from: string,
  to: string,
): Record<string, Entry | undefined> | undefined {
  const { [from]: entry, ...others } = entries ?? {};
  if (!entry) return entries;
  const there = others[to];
  return there && there.savedAt >= entry.savedAt ? others : { ...others, [to]: entry };
}

const areNumbers = (...values: unknown[]) => values.every(value => Number.isFinite(value));
const isVector = (value: unknown) => Array.isArray(value) && value.length === 3 && areNumbers(...value);
const isPlausibleScale = (ks: number) => ks >= SPEED_SCALE.min && ks <= SPEED_SCALE.max;
const isPlausibleTyre = ({ tyre, tyreSigma }: { tyre: number; tyreSigma: number }) =>
  Math.abs(tyre) <= WHEEL_YAW.maxTyre && tyreSigma >= 0;
