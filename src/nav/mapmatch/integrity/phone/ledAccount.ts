import { atan2, cos, hypot, log, sin, square } from '../../../geo/portableMath';
import type { FeltFix, Velocity } from '../feltFix';

// What an account knows. The places of these in its lists:
/** From the way that the phone faces to the way of the car. */
const OFF = 0;
/** What the gyro turns by itself, rad/s. */
const DRIFT = 1;
/** How fast the fixes are led away from the car, m/s. */
const EAST = 2;
const NORTH = 3;
/** How late the courses are. */
const LAG = 4;
const SIZE = 5;

const DRIFT_SIGMA = 0.02;
/** By which the drift may have changed after a second. */
const DRIFT_CHANGES = 0.00003;
const GYRO_NOISE = 0.0015;
/** A gyro reads a turn wrong by so much of it. */
const TURN_SHARE = 0.02;
const LAG_S = 0.5;
/** Spoofers lead fixes away slowly, or it shows at once. */
const LED_MPS = 3;

/** Receivers repeat their errors from fix to fix, so each tells half as much. */
const REPEATED = 2;
const SPEED_VARIANCE = 0.05;
const COURSE_SHARE = 0.015;
/** A car may creep so smoothly that its phone seems to lie still. */
const CREEPS_MPS = 0.8;
/** So slow a receiver has no course worth the name. */
const DRIVES_MPS = 3;

/** A phone that slides or is knocked turns by so much, and goes on for some seconds. */
const SLIDE_RAD = 0.3;
const SLIDE_S = 6;
const SLIDES_RADS = 0.1;
/** Logarithms of how seldom it begins to, and of how often it goes on. */
const SELDOM = log(0.01);
const OFTEN = log(0.5);
/** No single fix says more against an account, whatever happened to it. */
const MOST_OF_A_FIX = 12;
/** By an account that leads the fixes away as fast as they go the car hardly moves, and faces anywhere. */
const LEAST_MPS = 0.1;

/**
 * One account of how the fixes of a car go with the turns of its phone, and how likely it makes them. It may hold that something leads
 * them away from the car at a steady speed.
 */
export class LedAccount {
  /** Logarithm of how likely it makes all fixes so far. */
  likely = 0;
  /** How often the phone must have slid. */
  slides = 0;
  private slidForS = Number.POSITIVE_INFINITY;
  private isLost = true;
  private readonly x = new Float64Array(SIZE);
  private readonly p = new Float64Array(SIZE * SIZE);

  constructor(from?: LedAccount) {
    if (from) {
      this.likely = from.likely;
      this.slides = from.slides;
      this.slidForS = from.slidForS;
      this.isLost = from.isLost;
      this.x.set(from.x);
      this.p.set(from.p);
      return;
    }
    this.x[LAG] = LAG_S;
    this.widen(DRIFT, DRIFT_SIGMA);
    this.widen(LAG, LAG_S);
  }

  /** The same account, but from now on something leads the fixes away. */
  led(): LedAccount {
    const led = new LedAccount(this);
    led.widen(EAST, LED_MPS);
    led.widen(NORTH, LED_MPS);
    return led;
  }

  /** The same account, but just now the phone begins to slide. */
  slid(): LedAccount {
    const slid = new LedAccount(this);
    slid.likely += SELDOM;
    slid.slides += 1;
    slid.slidForS = 0;
    return slid;
  }

  get ledBy(): Velocity {
    return { e: this.x[EAST], n: this.x[NORTH] };
  }

  /** Of each part of it. */
  get ledSigmaMps(): number {
    return Math.sqrt(Math.max(this.p[EAST * SIZE + EAST], this.p[NORTH * SIZE + NORTH]));
  }

  /** Nobody felt how the phone turned. */
  loseHeading(): void {
    this.isLost = true;
  }

  /** Another drift is taken off the gyro from now on. */
  loseDrift(): void {
    this.widen(DRIFT, DRIFT_SIGMA);
  }

  wait(dtS: number, turnedRad: number): void {
    const { x, p } = this;
    x[OFF] += x[DRIFT] * dtS;
    for (let i = 0; i < SIZE; i++) p[OFF * SIZE + i] += dtS * p[DRIFT * SIZE + i];
    for (let i = 0; i < SIZE; i++) p[i * SIZE + OFF] += dtS * p[i * SIZE + DRIFT];
    this.slidForS += dtS;
    const slidesRads = this.slidForS < SLIDE_S ? SLIDES_RADS : 0;
    this.widen(OFF, hypot(TURN_SHARE * Math.sqrt(turnedRad), Math.sqrt(dtS) * hypot(GYRO_NOISE, slidesRads)));
    this.widen(DRIFT, Math.sqrt(dtS) * DRIFT_CHANGES);
  }

  /** The phone lies still, and so does the car, or nearly. */
  stands(told: Velocity, sigmaMps: number): void {
    const variance = REPEATED * square(sigmaMps) + square(CREEPS_MPS);
    this.learn(told.e - this.x[EAST], [0, 0, 1, 0, 0], variance);
    this.learn(told.n - this.x[NORTH], [0, 0, 0, 1, 0], variance);
  }

  /** The phone goes straight on, or turns by no more than `turnRads`: but for what leads them away, the fixes go where the car faces. */
  drives(told: Velocity, { speedMps, speedAccMps, felt }: FeltFix, turnRads: number): void {
    if (speedMps < DRIVES_MPS) return;
    const { x } = this;
    const [e, n] = [told.e - x[EAST], told.n - x[NORTH]];
    const lateRad = x[LAG] * turnRads;
    const variance = REPEATED * (square(speedAccMps / 2) + SPEED_VARIANCE + square(COURSE_SHARE * speedMps));
    const offRad = atan2(e, n) - felt.turnedRad + lateRad;
    if (this.isLost) {
      this.find(offRad, { e, n }, turnRads, variance);
      return;
    }
    const aheadRad = felt.turnedRad + x[OFF] - lateRad;
    const [c, s] = [cos(aheadRad), sin(aheadRad)];
    const alongMps = e * s + n * c;
    const asideMps = e * c - n * s;
    const by = [alongMps, 0, c, -s, -alongMps * turnRads];
    const expected = this.varianceOf(by) + variance;
    const slideExpected = expected + square(SLIDE_RAD * alongMps);
    const slid = (this.slidForS < SLIDE_S ? OFTEN : SELDOM) + likelihood(asideMps, slideExpected);
    if (slid <= likelihood(asideMps, expected)) {
      this.learn(asideMps, by, variance);
      return;
    }
    if (this.slidForS >= SLIDE_S) this.slides += 1;
    this.slidForS = 0;
    this.likely += slid;
    this.find(offRad, { e, n }, turnRads, variance);
  }

  /** Takes the way that the phone faces from one fix alone. */
  private find(offRad: number, { e, n }: Velocity, turnRads: number, variance: number): void {
    const { x, p, likely } = this;
    for (let i = 0; i < SIZE; i++) p[OFF * SIZE + i] = p[i * SIZE + OFF] = 0;
    this.widen(OFF, 1);
    x[OFF] = offRad;
    this.isLost = false;
    const speedMps = Math.max(LEAST_MPS, hypot(e, n));
    this.learn(0, [speedMps, 0, n / speedMps, -e / speedMps, -speedMps * turnRads], variance);
    this.likely = likely;
  }

  private widen(what: number, sigma: number): void {
    this.p[what * SIZE + what] += square(sigma);
  }

  private varianceOf(by: readonly number[]): number {
    let sum = 0;
    for (let i = 0; i < SIZE; i++) for (let j = 0; j < SIZE; j++) sum += by[i] * this.p[i * SIZE + j] * by[j];
    return sum;
  }

  /** Corrects all by a miss, which grows `by` so much with each. */
  private learn(miss: number, by: readonly number[], variance: number): void {
    const { x, p } = this;
    const expected = this.varianceOf(by) + variance;
    this.likely += likelihood(miss, expected);
    const shared = by.map((_, i) => by.reduce((sum, b, j) => sum + b * p[i * SIZE + j], 0));
    for (let i = 0; i < SIZE; i++) {
      x[i] += (shared[i] * miss) / expected;
      for (let j = 0; j < SIZE; j++) p[i * SIZE + j] -= (shared[i] * shared[j]) / expected;
    }
  }
}

function likelihood(miss: number, variance: number): number {
  return -log(variance) / 2 - Math.min(MOST_OF_A_FIX, square(miss) / variance / 2);
}
