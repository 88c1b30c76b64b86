import { wrapAngle } from '../../geo/angle';
import { cos, hypot, sin } from '../../geo/portableMath';
import type { DrEkf } from '../ekf';

/** The last fix that the filter took before it was copied. */
export interface FirstFix {
  tUs: number;
  /** The odometer. */
  distanceM: number;
  sigmaM: number;
  /** Where the fix has the car by now. */
  e: number;
  n: number;
}

/** A fix in the navigator's frame, which shows where the car was `lagS` before. */
export interface LateFix {
  tUs: number;
  distanceM: number;
  e: number;
  n: number;
  sigmaM: number;
  lagS: number;
  /** The car's course by now, when the fix has one. */
  courseRad: number | null;
}

/** How a fix compares with a copy of the filter that has taken none for a while. */
export interface Testimony {
  /** From where the copy has the car. */
  awayM: number;
  /** Uncertainty of the copy's position and the fix together. */
  sigmaM: number;
  /** Squared offset, in units of its variance. */
  nis: number;
  /** The phone may have turned in its mount, and misled the copy. */
  phoneTurned: boolean;
}

export const DEFAULT_WITNESS = {
  /** What the covariance leaves out, as a share of the way driven: uneven tyres, rounded speeds, a drifting gyro. */
  driftShare: 0.01,
  /** Gyros read low or high by a fiftieth at times, which shows only after a ramp or a few bends the same way. */
  yawScaleSigma: 0.02,
  /**
   * A phone that turned in its mount misleads the copy and not the fixes: they lie within so many of their sigmas of
   * where the car's speed leads along their own courses.
   */
  turnedSigmas: 3,
  /** Courses so near to the copy's heading agree with it: a receiver's course is hardly truer. */
  agreedRad: 0.05,
};

/** A copy of the filter that takes no more fixes, only what the car itself says. */
export class Witness {
  readonly sinceUs: number;
  /** How long the car had driven by then. */
  readonly calledUs: number;
  /** Its squared errors as a share of what it claims, as far as earlier copies tell; 1 when they don't. */
  deflation: number;
  /** It has been compared with a fix at the age for that. */
  proven = false;
  /** Refuted fixes in a row, and the time of the first. */
  private refuted = 0;
  private refutedSinceUs = 0;

  /** How much the heading has turned since the courses of the fixes agreed with it. */
  feltRad: number;

  private readonly driftShare: number;
  /** By how much the course of the latest fix turned away from the copy's heading. */
  private turnedRad = 0;
  /** Where the car's speed has brought it along the courses of the fixes. */
  private e: number;
  private n: number;
  /** Its heading at the latest fix. */
  private psi: number;

  constructor(
    readonly ekf: DrEkf,
    private readonly first: FirstFix,
    private readonly config: typeof DEFAULT_WITNESS,
    { calledUs, deflation, feltRad }: { calledUs: number; deflation: number; feltRad: number },
  ) {
    this.calledUs = calledUs;
    this.deflation = deflation;
    this.feltRad = feltRad;
    ekf.doubtYawScale(config.yawScaleSigma);
    this.sinceUs = first.tUs;
    this.e = first.e;
    this.n = first.n;
    this.psi = ekf.psi;
    // The fixes at both ends of the way tell the speed's scale no better than so, whatever the filter believes. After a short
    // way they tell nothing, and the scale is as sure as that of any car.
    const taughtSigma = (2 * first.sigmaM) / Math.max(1, first.distanceM);
    const scaleSigma = Math.min(taughtSigma, ekf.config.initSpeedScaleSigma);
    this.driftShare = hypot(config.driftShare, scaleSigma);
  }

  /** Moves on by a step. Without a yaw rate nobody knows how the car turned. */
  predict(dtS: number, yawRate: number | null, gyroNoise: number): void {
    const { ekf } = this;
    const courseRad = ekf.psi + this.turnedRad;
    this.e += ekf.speed * dtS * sin(courseRad);
    this.n += ekf.speed * dtS * cos(courseRad);
    ekf.predict(dtS, yawRate, gyroNoise);
  }

  /** Follows the frame's origin, which moved by (dE, dN). */
  shift(dE: number, dN: number): void {
    this.ekf.shift(dE, dN);
    this.e -= dE;
    this.n -= dN;
  }

  testify(fix: LateFix): Testimony {
    this.compareCourse(fix.courseRad);
    const { ekf, config, first } = this;
    const leadM = ekf.speed * fix.lagS;
    const e = fix.e + leadM * sin(ekf.psi);
    const n = fix.n + leadM * cos(ekf.psi);
    const driftM = this.driftShare * (fix.distanceM - first.distanceM);
    const fixesM = hypot(fix.sigmaM, first.sigmaM);
    const sigmaM = hypot(fixesM, driftM);
    const { nis } = ekf.updatePosition(e - ekf.east, n - ekf.north, sigmaM, undefined, false);
    // What was felt halves with each fix that agrees, so a turn still explains twice as much.
    const explained = Math.abs(this.turnedRad) < config.agreedRad + 2 * this.feltRad;
    return {
      awayM: hypot(e - ekf.east, n - ekf.north),
      sigmaM: hypot(sigmaM, ekf.positionSigma),
      nis,
      phoneTurned: explained && hypot(e - this.e, n - this.n) < config.turnedSigmas * fixesM + driftM,
    };
  }

  /** Whether the copy has refuted so many fixes in a row over so long, this one included. */
  insists(refutes: boolean, tUs: number, { fixes, forUs }: { fixes: number; forUs: number }): boolean {
    if (!refutes) {
      this.refuted = 0;
      return false;
    }
    if (this.refuted === 0) this.refutedSinceUs = tUs;
    this.refuted += 1;
    return this.refuted >= fixes && tUs - this.refutedSinceUs >= forUs;
  }

  /**
   * A phone that turns in its mount feels it, so courses that part with a heading which has hardly turned were bent by
   * somebody else. A late course agrees in passing in any bend; so one that agrees only halves what was felt.
   */
  private compareCourse(courseRad: number | null): void {
    const { psi } = this.ekf;
    this.feltRad += Math.abs(wrapAngle(psi - this.psi));
    this.psi = psi;
    if (courseRad === null) return;
    this.turnedRad = wrapAngle(courseRad - psi);
    if (Math.abs(this.turnedRad) < this.config.agreedRad) this.feltRad /= 2;
  }
}
