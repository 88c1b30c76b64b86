import type { ImuSample } from '../../../nav/mapmatch/imu';

/** Shaking of a phone at rest or in a car that idles, m/s² RMS; driving shakes it more. */
const STILL_MS2 = 0.2;
/** Only hands and legs turn a phone so much, rad/s RMS. */
const CARRIED_RADS = 0.3;
const WINDOW_S = 1;

/** How long the phone has been doing what, in seconds since the service began. */
export interface MotionTotals {
  stillS: number;
  /** In a hand or a pocket that walks. */
  carriedS: number;
  /** As in a car under way, or unseen while the phone slept. */
  drivenS: number;
}

/** What the phone's own motion sensors tell of a car that tells nothing. */
export class PhoneMotion {
  private readonly totals: MotionTotals = { stillS: 0, carriedS: 0, drivenS: 0 };
  /** Null on a device that never measured any motion: its totals stay 0. */
  private lastUs: number | null = null;
  /** It has lain still for so long, up to now. */
  stillForS = 0;
  private seconds = 0;
  private accelSquares = 0;
  private gyroSquares = 0;

  push({ tUs, userAccel, gyro }: ImuSample): void {
    const dtS = this.lastUs === null ? 0 : (tUs - this.lastUs) / 1e6;
    if (dtS < 0) return;
    this.lastUs = tUs;
    if (dtS > WINDOW_S) {
      this.stillForS = 0;
      this.totals.drivenS += dtS;
      return;
    }
    this.seconds += dtS;
    this.accelSquares += dtS * square(userAccel);
    this.gyroSquares += dtS * square(gyro);
    if (this.seconds >= WINDOW_S) this.endWindow();
  }

  until(nowUs: number): MotionTotals {
    const unseenS = this.lastUs === null ? 0 : (nowUs - this.lastUs) / 1e6;
    const { totals } = this;
    return unseenS > WINDOW_S ? { ...totals, drivenS: totals.drivenS + unseenS } : { ...totals };
  }

  private endWindow(): void {
    const { seconds, totals } = this;
    const isCarried = Math.sqrt(this.gyroSquares / seconds) > CARRIED_RADS;
    const isStill = !isCarried && Math.sqrt(this.accelSquares / seconds) <= STILL_MS2;
    if (isCarried) totals.carriedS += seconds;
    else if (isStill) totals.stillS += seconds;
    else totals.drivenS += seconds;
    this.stillForS = isStill ? this.stillForS + seconds : 0;
    this.seconds = 0;
    this.accelSquares = 0;
    this.gyroSquares = 0;
  }
}

function square([x, y, z]: readonly [number, number, number]): number {
  return x * x + y * y + z * z;
}
