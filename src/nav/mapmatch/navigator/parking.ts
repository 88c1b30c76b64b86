import type { EngineState } from '../inputs';
import { DRIVE_OFF_KPH } from './navConfig';
import type { NavPose } from './navRecords';

/** Where the car stands, kept from what the phone measures while the driver walks away with it. */
export class Parking {
  engine: 'unknown' | 'running' | 'off' = 'unknown';
  /** Taken before a hand or the end of the drive could spoil it. */
  frozen: NavPose | null = null;
  /** Taken at each reading of 0 km/h. */
  stopped: NavPose | null = null;
  /** The car cannot move, whatever the fixes say. */
  private hold = false;

  /** Held, the car does not move: fixes are not used, and every motion sample says that it stands. */
  get isHeld(): boolean {
    return this.hold && this.frozen !== null;
  }

  setEngine(state: EngineState): void {
    if (state === 'engine-running') {
      this.engine = 'running';
      this.hold = false;
    } else if (state !== 'unknown') {
      this.engine = 'off';
    } else if (this.engine !== 'off') {
      this.engine = 'unknown';
    }
  }

  readSpeed(kph: number): void {
    if (Math.abs(kph) >= DRIVE_OFF_KPH) this.frozen = null;
    if (kph > 0) this.stopped = null;
  }

  stoppedAt(pose: NavPose | null): void {
    this.stopped = pose;
  }

  freeze(pose: NavPose | null): void {
    this.frozen = pose;
  }

  /** Holds the frozen pose from the moment on when nothing can move the car. */
  watch(isParked: boolean): void {
    if (!this.frozen) this.hold = false;
    else if (isParked) this.hold = true;
  }

  /** A fix or the driver has shown that the car stands elsewhere. */
  disproved(): void {
    this.frozen = null;
  }

  /** The filter is given up, and with it what it said of the last stop. */
  restart(): void {
    this.stopped = null;
  }
}
