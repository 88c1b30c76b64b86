import { wrapAngle } from '../../../geo/angle';
import { hypot } from '../../../geo/portableMath';
import { type FeltFix, secondsBetween } from '../feltFix';

/** A phone that turned by less within some seconds goes straight on. */
const STRAIGHT_RAD = 0.08;
const STRAIGHT_S = 2.5;
/** Slower receivers have no course worth the name. */
const DRIVES_MPS = 2.5;
/** The course is good by the third fix of a straight. */
const SETTLED_FIXES = 3;
const AVERAGED_FIXES = 20;

/** Errors of a course, of a turn as a share of it, and of the gyro in each second. */
const COURSE_SIGMA_RAD = 0.025;
const TURN_SHARE = 0.02;
const DRIFT_RADS = 0.001;
/** The same of a gyro that has not been seen at rest yet. The mean course of a straight is so old. */
const UNSEEN_DRIFT_RADS = 0.026;
const MEAN_AGE_S = 5;

const BENT_SIGMAS = 6;
const BENT_FIXES = 3;
/** What a bend says against the fixes which a phone did not feel at all. */
export const UNFELT = 4.6;
/** The course of true ones strays by up to so much for a while, so one such bend alone refutes only those beside the roads. */
const STRAYS_RAD = 0.35;
const OF_A_STRAY = 2;

/** What a turn says against fixes that miss it by no sigma, and by each squared one: as if false ones missed by three. */
const OF_A_HIT = -1.1;
const OF_A_MISS = 0.45;
const MOST_OF_A_TURN = 2.8;
/** The phone turned by less, and the fixes hardly: most likely it slid in its mount. */
const SLID_RAD = 0.6;
const UNTURNED_RAD = 0.1;
const OF_A_SLIDE = 1.5;

/** A phone that lies loose slides in each turn. Its turns count once it has made so many with the fixes, and until it has missed some. */
const MOUNTED_TURNS = 3;
const MISSED_TURNS = 3;
const TURN_RAD = 0.6;

interface Straight {
  /** Mean angle from the way the phone faces to the courses of the fixes. */
  offRad: number;
  /** The same before the fixes bent. */
  unbentRad: number | null;
  fixes: number;
  /** The latest fixes in a row that went another way. */
  bent: number;
  last: FeltFix;
}

/**
 * Compares how the fixes turn with how the phone turns. A receiver's course is late in a bend, so both are read on the straights
 * before and after it.
 */
export class Straights {
  /** The latest fix drove on as straight as the phone did. */
  agrees = false;
  /** It was the first one after a turn that both made. */
  agreesInTurn = false;
  /** What the latest fix says rests on a turn. */
  isTurn = false;
  /** How much it would speak against them if the phone were sure to be mounted. */
  suspicion = 0;
  private recent: FeltFix[] = [];
  private now: Straight | null = null;
  private before: Straight | null = null;
  private turnsMade = 0;
  private turnsMissed = 0;

  restart(): void {
    this.recent = [];
    this.now = null;
    this.before = null;
    this.agrees = false;
  }

  /** The course that a fix must have now; null while nobody knows. */
  courseAt({ felt }: FeltFix): number | null {
    const straight = this.now ?? this.before;
    return straight && wrapAngle(felt.turnedRad + straight.offRad);
  }

  /** Takes the next fix, and tells how much it speaks against them all. */
  note(fix: FeltFix): number {
    this.agrees = false;
    this.agreesInTurn = false;
    this.suspicion = 0;
    this.isTurn = false;
    const { courseRad, speedMps, felt } = fix;
    this.recent.push(fix);
    while (secondsBetween(this.recent[1] ?? fix, fix) >= STRAIGHT_S) this.recent.shift();
    const turns = this.recent.some(
      old => Math.abs(wrapAngle(old.felt.turnedRad - felt.turnedRad)) > STRAIGHT_RAD,
    );
    if (turns) {
      if (this.now && this.now.fixes >= SETTLED_FIXES) this.before = this.now;
      this.now = null;
      return 0;
    }
    const isStraight = secondsBetween(this.recent[0], fix) >= STRAIGHT_S;
    if (!isStraight || courseRad === undefined || speedMps < DRIVES_MPS) return 0;
    return this.compare(fix, wrapAngle(courseRad - felt.turnedRad));
  }

  private compare(fix: FeltFix, offRad: number): number {
    const { now } = this;
    if (!now) {
      this.now = { offRad, unbentRad: null, fixes: 1, bent: 0, last: fix };
      return 0;
    }
    now.last = fix;
    const sigmaRad = courseSigma(fix);
    const bentRad = wrapAngle(offRad - now.offRad);
    if (now.fixes >= SETTLED_FIXES && Math.abs(bentRad) > BENT_SIGMAS * sigmaRad) {
      now.bent += 1;
      return now.bent < BENT_FIXES ? 0 : this.bend(now, offRad, sigmaRad);
    }
    this.agrees = true;
    now.bent = 0;
    now.fixes += 1;
    now.offRad = wrapAngle(now.offRad + bentRad / Math.min(now.fixes, AVERAGED_FIXES));
    return now.fixes === SETTLED_FIXES && this.before ? this.judgeTurn(this.before, now, sigmaRad) : 0;
  }

  /** Fixes that bend back were disturbed for a moment, and no more than that. */
  private bend({ offRad: from, unbentRad, last }: Straight, offRad: number, sigmaRad: number): number {
    const isBack = unbentRad !== null && Math.abs(wrapAngle(offRad - unbentRad)) <= BENT_SIGMAS * sigmaRad;
    this.now = { offRad, unbentRad: isBack ? null : from, fixes: SETTLED_FIXES, bent: 0, last };
    this.before = null;
    const against = Math.abs(wrapAngle(offRad - from)) > STRAYS_RAD ? UNFELT : OF_A_STRAY;
    return isBack ? -against : against;
  }

  private judgeTurn(from: Straight, to: Straight, courseSigmaRad: number): number {
    this.isTurn = true;
    const turnRad = Math.abs(wrapAngle(to.last.felt.turnedRad - from.last.felt.turnedRad));
    const missRad = wrapAngle(to.offRad - from.offRad);
    const driftRad = driftRads(to.last) * secondsBetween(from.last, to.last);
    const sigmas = missRad / hypot(courseSigmaRad, hypot(TURN_SHARE * turnRad, driftRad));
    const against = OF_A_HIT + OF_A_MISS * sigmas * sigmas;
    if (against < 0) {
      this.agreesInTurn = turnRad >= TURN_RAD;
      if (this.agreesInTurn) this.turnsMade += 1;
      this.turnsMissed = 0;
      return OF_A_HIT * Math.min(1, turnRad);
    }
    const isMounted = this.turnsMade >= MOUNTED_TURNS;
    this.turnsMissed += 1;
    if (!isMounted || this.turnsMissed >= MISSED_TURNS) this.turnsMade = 0;
    const isSlide = turnRad < SLID_RAD && Math.abs(turnRad - Math.abs(missRad)) < UNTURNED_RAD;
    this.suspicion = Math.min(against, isSlide ? OF_A_SLIDE : MOST_OF_A_TURN);
    return isMounted ? this.suspicion : 0;
  }
}

function courseSigma(fix: FeltFix): number {
  const { speedAccMps, speedMps } = fix;
  return hypot(hypot(COURSE_SIGMA_RAD, speedAccMps / 2 / speedMps), MEAN_AGE_S * driftRads(fix));
}

const driftRads = ({ felt }: FeltFix) => (felt.isGyroKnown ? DRIFT_RADS : UNSEEN_DRIFT_RADS);
