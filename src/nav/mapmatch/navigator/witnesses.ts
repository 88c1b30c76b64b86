import { wrapAngle } from '../../geo/angle';
import { cos, hypot, sin } from '../../geo/portableMath';
import type { DrEkf } from '../ekf';
import type { Step } from './step';

/** Settings of the test whether the fixes slip away from the car. */
export const DEFAULT_WITNESS_CONFIG = {
  /** A new witness is called so often, … */
  everyUs: 30_000_000,
  /** … and heard for so long. */
  untilUs: 120_000_000,
  /** Steps in which witnesses move on, which are cheaper than those of the filter. */
  stepS: 0.2,
  /** Called is only a filter that has been sure of its heading so long: a first course may have been taken in a bend. */
  settleUs: 30_000_000,
  settledHeadingSigmaRad: 0.05,
  /** Who is less sure of the car's heading has nothing to say, as after a hand has turned the phone. */
  headingSigmaRad: 0.1,
  /** How well witnesses keep to true fixes is tested once each, at this age. Before the first test none is heard. */
  provenUs: 30_000_000,
  /** The middle one of the latest so many tells by how much their covariance has to grow. */
  provenKept: 7,
  /** What their covariance leaves out, as a share of the way driven: uneven tyres, rounded speeds, a drifting gyro. */
  driftShare: 0.01,
  /** Squared offset, in units of its variance, that refutes a fix. */
  gate: 16,
  /** Reflections reach so far, and a smaller lie does no harm. */
  floorM: 40,
  /**
   * A phone that turned in its mount misleads the witness and not the fixes: they lie within so many of their sigmas of
   * where the car's speed leads along their own courses.
   */
  turnedSigmas: 3,
  /** Courses so near to the witness's heading agree with it. */
  agreedRad: 0.05,
  // The same for fixes that run beside the roads of the map.
  offRoadGate: 9,
  offRoadFloorM: 30,
  /** So many refuted fixes in a row, over so long, prove the slip. */
  fixes: 3,
  forUs: 1_900_000,
};

export type WitnessConfig = typeof DEFAULT_WITNESS_CONFIG;

/** The fixes have left the car since some time. */
export interface Slip {
  sinceUs: number;
  slippedM: number;
  /** Of the witness's position and the fix. */
  sigmaM: number;
  /** Where the car is by its own instruments. */
  ekf: DrEkf;
}

/** Of a squared error in two dimensions, when the variance is right. */
const MEDIAN_NIS = 2 * Math.LN2;

/** In a longer gap anything may have happened. */
const LONGEST_STEP_S = 3;

interface Witness {
  ekf: DrEkf;
  sinceUs: number;
  fromM: number;
  fromSigmaM: number;
  driftShare: number;
  /** By how much the course of the latest fix turned away from its heading, … */
  turnedRad: number;
  /** … and where the car's speed has brought it along those courses. */
  e: number;
  n: number;
  /** Its heading at the latest fix, … */
  psi: number;
  /** … and how much that turned since the courses agreed with it. */
  feltRad: number;
  /** It has been compared with a fix at the age for that. */
  proven: boolean;
  /** Refuted fixes in a row, and the time of the first. */
  refuted: number;
  refutedSinceUs: number;
}

interface Call {
  tUs: number;
  /** When the filter started. */
  startedUs: number;
  /** The odometer. */
  distanceM: number;
  /** Of the fix that the filter has just taken, and where it has the car by now. */
  sigmaM: number;
  e: number;
  n: number;
}

/** A fix in the navigator's frame, which shows where the car was `lagS` before. */
export interface LateFix {
  tUs: number;
  e: number;
  n: number;
  sigmaM: number;
  lagS: number;
  /** Of the car by now, when the fix has one. */
  courseRad: number | null;
}

/**
 * Copies of the filter that have taken no fix since they were made, only what the car itself says. A spoofer who drags
 * the position away slowly takes the filter along, since each fix lies close to the last; the witnesses stay with the
 * car, and know how sure they are.
 */
export class Witnesses {
  /** Oldest first. */
  private list: Witness[] = [];
  private lastCalledUs = Number.NEGATIVE_INFINITY;
  /** Squared errors of earlier witnesses, in units of the variance that they claimed; latest last. */
  private record: number[] = [];
  /** Since when the filter has been sure of the heading; null while it isn't. */
  private sureSinceUs: number | null = null;
  // Motion that waits for the next step.
  private dtS = 0;
  private turnRad = 0;
  private standingS = 0;
  private blind = false;
  private gyroNoise = 0;

  constructor(private readonly config: WitnessConfig) {}

  /** The car's motion is measured another way from now on. */
  startOver(): void {
    this.clear();
    this.record = [];
  }

  clear(): void {
    this.list = [];
    this.lastCalledUs = Number.NEGATIVE_INFINITY;
    this.sureSinceUs = null;
    this.dtS = this.turnRad = this.standingS = 0;
  }

  /** Calls a new witness when it is time. `ekf` is the filter right after a fix. */
  call(ekf: DrEkf, { tUs, startedUs, distanceM, sigmaM, e, n }: Call): void {
    const { settledHeadingSigmaRad, settleUs, everyUs, driftShare } = this.config;
    if (ekf.psiSigma > settledHeadingSigmaRad) {
      this.sureSinceUs = null;
      return;
    }
    this.sureSinceUs ??= tUs;
    if (tUs - Math.max(startedUs, this.sureSinceUs) < settleUs || tUs - this.lastCalledUs < everyUs) return;
    this.moveOn();
    this.lastCalledUs = tUs;
    this.list.push({
      ekf: ekf.clone(),
      sinceUs: tUs,
      fromM: distanceM,
      fromSigmaM: sigmaM,
      // The fixes at both ends of the way tell the speed's scale no better than so, whatever the filter believes.
      driftShare: hypot(driftShare, (2 * sigmaM) / Math.max(1, distanceM)),
      turnedRad: 0,
      psi: ekf.psi,
      feltRad: this.list.at(-1)?.feltRad ?? 0,
      e,
      n,
      proven: false,
      refuted: 0,
      refutedSinceUs: 0,
    });
  }

  /** A step of the dead reckoning; without a yaw rate nobody knows how the car turned. */
  predict({ tUs, dtS, yawRate, speedKnown, standing }: Step, gyroNoise: number): void {
    if (this.list.length > 0 && tUs - this.list[0].sinceUs >= this.config.untilUs) this.list.shift();
    if (this.list.length === 0) return;
    // Without the car's speed they would only guess.
    if (dtS > LONGEST_STEP_S || !speedKnown) {
      this.clear();
      return;
    }
    const blind = yawRate === null && !standing;
    if (blind !== this.blind) this.moveOn();
    this.blind = blind;
    this.gyroNoise = gyroNoise;
    this.dtS += dtS;
    if (standing) this.standingS += dtS;
    else this.turnRad += (yawRate ?? 0) * dtS;
    if (this.dtS >= this.config.stepS) this.moveOn();
  }

  /** Follows the frame's origin, which moved by (dE, dN). */
  shift(dE: number, dN: number): void {
    for (const witness of this.list) {
      witness.ekf.shift(dE, dN);
      witness.e -= dE;
      witness.n -= dN;
    }
  }

  /** What the filter learns of the car's own instruments, the witnesses learn too. */
  each(apply: (ekf: DrEkf) => void): void {
    this.moveOn();
    for (const { ekf } of this.list) apply(ekf);
  }

  /** The eldest witness that has the car elsewhere than the filter does. */
  against(filter: DrEkf): DrEkf | null {
    this.moveOn();
    const gate = this.inflation * this.config.gate;
    const elsewhere = ({ ekf }: Witness) => {
      const dE = filter.east - ekf.east;
      const dN = filter.north - ekf.north;
      return !ekf.updatePosition(dE, dN, filter.positionSigma, gate, false).accepted;
    };
    return this.list.find(elsewhere)?.ekf ?? null;
  }

  /** Hears all witnesses on a fix. The oldest one that refutes the fixes for long enough has the word. */
  hear(
    { tUs, e, n, sigmaM, lagS, courseRad }: LateFix,
    { distanceM, offRoads }: { distanceM: number; offRoads: boolean },
  ): Slip | null {
    const { headingSigmaRad, fixes, forUs } = this.config;
    const gate = this.inflation * (offRoads ? this.config.offRoadGate : this.config.gate);
    const floorM = offRoads ? this.config.offRoadFloorM : this.config.floorM;
    this.moveOn();
    this.list = this.list.filter(({ ekf }) => ekf.psiSigma < headingSigmaRad);
    let slip: Slip | null = null;
    for (const witness of this.list) {
      const { ekf, sinceUs, fromM, fromSigmaM } = witness;
      compareCourse(witness, courseRad, this.config.agreedRad);
      const leadM = ekf.speed * lagS;
      const nowE = e + leadM * sin(ekf.psi);
      const nowN = n + leadM * cos(ekf.psi);
      const dE = nowE - ekf.east;
      const dN = nowN - ekf.north;
      const slippedM = hypot(dE, dN);
      const driftM = witness.driftShare * (distanceM - fromM);
      const fixesM = hypot(sigmaM, fromSigmaM);
      const sigma = hypot(fixesM, driftM);
      const { accepted, nis } = ekf.updatePosition(dE, dN, sigma, gate, false);
      if (!witness.proven && tUs - sinceUs >= this.config.provenUs) {
        witness.proven = true;
        this.record = [...this.record, nis].slice(-this.config.provenKept);
      }
      const besideM = hypot(nowE - witness.e, nowN - witness.n);
      const phoneTurned =
        !offRoads &&
        Math.abs(witness.turnedRad) < this.config.agreedRad + 2 * witness.feltRad &&
        besideM < this.config.turnedSigmas * fixesM + driftM;
      if (accepted || slippedM < floorM || phoneTurned) {
        witness.refuted = 0;
        continue;
      }
      if (witness.refuted === 0) witness.refutedSinceUs = tUs;
      witness.refuted += 1;
      if (slip || witness.refuted < fixes || tUs - witness.refutedSinceUs < forUs) continue;
      slip = { sinceUs, slippedM, sigmaM: hypot(sigma, ekf.positionSigma), ekf };
    }
    return slip;
  }

  /**
   * Instruments can be worse than the filter believes: wheels whose tyres are not known yet, a phone that slides in its
   * mount. Then witnesses have been off for a while, and the next ones count for less.
   */
  private get inflation(): number {
    const { record } = this;
    if (record.length === 0) return Number.POSITIVE_INFINITY;
    const middle = record.toSorted((a, b) => a - b)[(record.length - 1) >> 1];
    return Math.max(1, middle / MEDIAN_NIS);
  }

  private moveOn(): void {
    const { dtS, turnRad, standingS, blind, gyroNoise } = this;
    if (dtS === 0) return;
    for (const witness of this.list) {
      const { ekf } = witness;
      const courseRad = ekf.psi + witness.turnedRad;
      witness.e += ekf.speed * dtS * sin(courseRad);
      witness.n += ekf.speed * dtS * cos(courseRad);
      ekf.predict(dtS, blind ? null : (turnRad + standingS * ekf.gyroBias) / dtS, gyroNoise);
    }
    this.dtS = this.turnRad = this.standingS = 0;
  }
}

/**
 * A phone that turns in its mount feels it, so courses that part with a heading which has hardly turned were bent by
 * somebody else. What was felt counts half with each fix that agrees: a late course agrees in passing in any bend.
 */
function compareCourse(witness: Witness, courseRad: number | null, agreedRad: number): void {
  const { psi } = witness.ekf;
  witness.feltRad += Math.abs(wrapAngle(psi - witness.psi));
  witness.psi = psi;
  if (courseRad === null) return;
  witness.turnedRad = wrapAngle(courseRad - psi);
  if (Math.abs(witness.turnedRad) < agreedRad) witness.feltRad /= 2;
}
