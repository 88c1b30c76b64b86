import { rad } from '../../nav/geo/angle';
import { every } from '../../platform/every';
import { observable } from '../../platform/observable';
import type { Clock } from '../../vehicle/linkClock';
import { Elm327Emulator } from './adapter';
import { cycleAt, isStandingAt, roadCruiseKph } from './driveCycle';
import { type DriveProfile, profileAt, profileRate } from './driveProfile';
import {
  CLONE_PROFILE,
  type EmulatorProfile,
  GENUINE_PROFILE,
  STN_PROFILE,
  VLINKER_PROFILE,
} from './emulatorProfiles';
import { type CarMotion, MAZDA_BROADCAST, mazdaFrame } from './mazdaFrames';

const STEP_MS = 200;
const IDLE_RPM = 800;
const RPM_PER_KPH = 25;
/** How long the cycle holds back for a drive on the road to begin first. */
const ROAD_DRIVE_HEAD_START_S = 20;
const ROAD_DRIVE_RETRY_MS = 2000;
/** The app takes some seconds to find out how to read the wheels, and may never do. */
const WHEELS_READ_WITHIN_S = 20;

const PROFILES: Record<string, EmulatorProfile | undefined> = {
  'emulator:clone': CLONE_PROFILE,
  'emulator:stn': { ...STN_PROFILE, broadcast: MAZDA_BROADCAST },
  'emulator:vlinker': { ...VLINKER_PROFILE, broadcast: MAZDA_BROADCAST },
};

/** A car that drives the active route, or the road under the dot. Times are wall-clock milliseconds. */
export interface RoadDrive {
  readonly begun: boolean;
  /** False while there is nothing to drive along, or nobody reads the wheels of a car that `waitsForWheels`. */
  begin(nowMs: number, waitsForWheels?: boolean): boolean;
  /** Moves the car on to that time. */
  at(nowMs: number, cruiseKph: number): CarMotion;
  stop(): void;
}

/** The wall clock that the emulated car drives by; the adapter's delays run on the link's `Clock`. */
export interface WallClock {
  nowMs(): number;
  /** A repeating timer; returns its end. */
  every(ms: number, run: () => void): () => void;
}

const systemWallClock: WallClock = { nowMs: Date.now, every };

/** The drive every later connect takes, until the next one is set. */
const nextDrive = observable<{
  speed: DriveProfile | null;
  heading: DriveProfile | null;
  startMs: number | null;
}>({ speed: null, heading: null, startMs: null });

export function driveProfileNext(
  speed: DriveProfile | null,
  heading: DriveProfile | null = null,
  startMs: number | null = null,
): void {
  nextDrive.set({ speed, heading, startMs });
}

/**
 * The emulated adapter of the app: its car drives by itself, along a given speed profile, on a road, or a
 * built-in cycle, and on STN adapters also sends its wheel speeds over CAN.
 */
export class DrivingEmulator extends Elm327Emulator {
  private startMs = 0;
  private speedProfile: DriveProfile | null = null;
  private headingProfile: DriveProfile | null = null;
  private roadDrive: RoadDrive | null = null;
  private lastAttemptMs = -Infinity;
  private stopSteps: (() => void) | null = null;

  constructor(
    deviceId: string,
    clock: Clock,
    /** A new drive on the road, or null while there can be none. */
    private readonly makeRoadDrive: () => RoadDrive | null,
    private readonly wall: WallClock = systemWallClock,
  ) {
    super(clock, PROFILES[deviceId] ?? GENUINE_PROFILE);
    if (this.profile.broadcast) this.setBroadcastSource(id => this.carFrame(id));
  }

  override connect() {
    const { speed, heading, startMs } = nextDrive.get();
    this.startMs = (speed && startMs) ?? this.wall.nowMs();
    this.speedProfile = speed;
    this.headingProfile = heading;
    this.roadDrive?.stop();
    this.roadDrive = speed ? null : this.makeRoadDrive();
    this.lastAttemptMs = -Infinity;
    this.stopSteps ??= this.wall.every(STEP_MS, () => this.step());
    return super.connect();
  }

  override disconnect() {
    this.stopSteps?.();
    this.stopSteps = null;
    this.roadDrive?.stop();
    this.roadDrive = null;
    return super.disconnect();
  }

  /** The car on the road, or null before it has begun. */
  roadCar(): CarMotion | null {
    if (!this.roadDrive?.begun) return null;
    return this.roadDrive.at(this.wall.nowMs(), roadCruiseKph(this.elapsedS()));
  }

  /** The current bytes of a CAN message; null for an id the car does not send. */
  carFrame(id: number): number[] | null {
    return mazdaFrame(id, this.roadCar() ?? { speedKph: this.speedKph(), yawRad: this.profileYawRad() });
  }

  step(): void {
    const speedKph = this.roadCar()?.speedKph ?? (this.speedProfile && this.speedKph());
    if (speedKph !== null) {
      const rpm = speedKph > 0 ? IDLE_RPM + RPM_PER_KPH * speedKph : IDLE_RPM;
      this.setVehicle({ ignition: true, rpm, speedKph });
      return;
    }
    const headStartS = this.roadDrive ? ROAD_DRIVE_HEAD_START_S : 0;
    const cycleS = Math.max(0, this.elapsedS() - headStartS);
    if (isStandingAt(cycleS) && this.beginsRoadDrive()) {
      this.setVehicle({ ignition: true, rpm: IDLE_RPM, speedKph: 0 });
    } else {
      this.setVehicle(cycleAt(cycleS));
    }
  }

  private beginsRoadDrive(): boolean {
    const nowMs = this.wall.nowMs();
    if (!this.roadDrive || nowMs - this.lastAttemptMs < ROAD_DRIVE_RETRY_MS) return false;
    this.lastAttemptMs = nowMs;
    const hasWheels = this.profile.broadcast !== undefined;
    return this.roadDrive.begin(nowMs, hasWheels && this.elapsedS() < WHEELS_READ_WITHIN_S);
  }

  private elapsedS(): number {
    return (this.wall.nowMs() - this.startMs) / 1000;
  }

  private speedKph(): number {
    return this.speedProfile ? profileAt(this.speedProfile, this.elapsedS()) : this.vehicle.speedKph;
  }

  /** Headings grow to the right, turn rates to the left. */
  private profileYawRad(): number {
    if (!this.headingProfile) return 0;
    return rad(-profileRate(this.headingProfile, this.elapsedS()));
  }
}
