import { hypot } from '../../geo/portableMath';
import { type FeltFix, knowsVelocity, type Velocity, velocityOf } from './feltFix';
import { LeastSquares } from './leastSquares';
import type { SeenFix } from './seenFix';

/** What a spoofer adds to the velocity of all fixes since some time; m/s. */
export interface Drag extends Velocity {
  sinceUs: number;
}

/** A fix with the velocity that the receiver tells. */
export type ToldFix = SeenFix & Pick<FeltFix, 'speedMps' | 'speedAccMps' | 'courseRad'>;

/** Errors of the velocity along the way and across it, and at least such a share of what the receiver claims. */
const ALONG_MPS = 0.3;
const ACROSS_MPS = 0.2;
const CLAIMED_SHARE = 0.5;
/** A receiver tells the velocity late and smoothed: it may err by so many seconds of each change, and ever less after it. */
const LATE_S = 1.5;
const STILL_LATE = 0.6;
/** What begins later, copies of the filter will see. */
const MOST_ONSETS = 60;
/** After a longer gap other fixes may have begun. */
const LONGEST_GAP_S = 2.5;
/** By how much a car's speed reads high or low, and by how much no car's does. */
const SCALE_SIGMA = 0.08;
const MOST_SCALE = 0.15;

/** What the car's own track misses looks like a small drag: it grows with the speed, and some cars read 0 while they creep. */
const LEAST_SHARE = 0.1;
const LEAST_MPS = 1.5;
/** A drag explains the fixes when it leaves no more of them: a mean squared error in units of the variance. */
const MOST_LEFT = 0.6;

/**
 * What it takes to believe in a drag. `gain`: the sum of squared errors is so much smaller with it than with anything else. True fixes
 * reach it too when the car drives off, so only those that have left the roads are refused for it.
 */
const SURE = { gain: 18, ledM: 40, phoneMayTurn: true };
/** Fixes that are known to lie were not misjudged for a phone that turned in its mount. */
const LIKELY = { gain: 18, ledM: 15, phoneMayTurn: false };

/** Something that may have begun with a fix. */
interface Onset {
  from: ToldFix;
  /** The fixes are led away since. */
  led: LeastSquares;
  /** The phone has turned in its mount, and misleads the car's own track. */
  turned: LeastSquares;
}

/**
 * Finds fixes that are led away steadily since the car drove off. Nothing has told yet which way it faces, so on a straight road such
 * fixes move as it does. But what a spoofer adds to their velocity stays the same when the car gathers speed, brakes or turns.
 */
export class SteadyDrag {
  private untouched = new LeastSquares(4);
  private equations = 0;
  private onsets: Onset[] = [];
  private last: { fix: ToldFix; own: Velocity | null } | null = null;
  /** How the car's velocity has changed lately, along its way and across it; m/s. */
  private change = { along: 0, across: 0 };

  restart(): void {
    this.untouched = new LeastSquares(4);
    this.equations = 0;
    this.onsets = [];
    this.last = null;
    this.change = { along: 0, across: 0 };
  }

  note(fix: ToldFix): void {
    const own = this.last && ownVelocity(this.last.fix, fix);
    if (!own) this.restart();
    const { last } = this;
    if (last?.own && own) {
      this.noteChange(last.own, own);
      if (knowsVelocity(last.fix) && knowsVelocity(fix)) this.compare(last.fix, fix, own);
    }
    const drives = last !== null && fix.distanceM > last.fix.distanceM;
    if (drives && this.onsets.length < MOST_ONSETS) {
      this.onsets.push({ from: fix, led: this.untouched.copy(), turned: this.untouched.copy() });
    }
    this.last = { fix, own };
  }

  /** What leads fixes away for certain that run beside the roads, and has done harm. */
  get sure(): Drag | null {
    return this.find(SURE);
  }

  /** What may have led them away, now that they are known to lie. */
  get likely(): Drag | null {
    return this.find(LIKELY);
  }

  /** Between two fixes the car's own track leads as they do, but turned by an angle that nobody knows. */
  private compare(from: ToldFix, to: ToldFix, own: Velocity): void {
    const [first, second] = [velocityOf(from), velocityOf(to)];
    const told = { e: (first.e + second.e) / 2, n: (first.n + second.n) / 2 };
    const { along, across } = this.change;
    const claimedMps = CLAIMED_SHARE * to.speedAccMps;
    const ahead = directionOf(told);
    const alongMps = hypot(Math.max(ALONG_MPS, claimedMps), LATE_S * along);
    const acrossMps = hypot(Math.max(ACROSS_MPS, claimedMps), LATE_S * across);
    this.equate(from, told, own, scaled(ahead, 1 / alongMps));
    this.equate(from, told, own, scaled(toTheLeft(ahead), 1 / acrossMps));
    this.equations += 2;
  }

  private noteChange(before: Velocity, own: Velocity): void {
    const ahead = directionOf(own);
    const by = { e: own.e - before.e, n: own.n - before.n };
    const { along, across } = this.change;
    this.change = {
      along: Math.max(Math.abs(dot(by, ahead)), STILL_LATE * along),
      across: Math.max(Math.abs(dot(by, toTheLeft(ahead))), STILL_LATE * across),
    };
  }

  /** Compares the two velocities along an axis, which is as long as they are sure there. */
  private equate(from: ToldFix, told: Velocity, own: Velocity, axis: Velocity): void {
    const turned = [axis.e * own.e + axis.n * own.n, axis.e * own.n - axis.n * own.e];
    const right = dot(axis, told);
    this.untouched.add([...turned, 0, 0, right]);
    for (const onset of this.onsets) {
      // What begins with a fix shows in half of the mean of it and the next one.
      const share = onset.from === from ? 0.5 : 1;
      onset.led.add([...turned, share * axis.e, share * axis.n, right]);
      onset.turned.add([...turned, share * turned[0], share * turned[1], right]);
    }
  }

  private find({ gain, ledM, phoneMayTurn }: typeof SURE): Drag | null {
    const { last, onsets } = this;
    const { found: turn, squares: missed } = this.untouched.solve();
    if (!last || onsets.length === 0 || missed < gain) return null;
    // The car's speed is nearly right, whatever leads the fixes.
    const size = SCALE_SIGMA * hypot(turn[0], turn[1]);
    const scale = [turn[0] / size, turn[1] / size, 0, 0, 1 / SCALE_SIGMA];
    let otherwise = this.untouched.with(scale).solve().squares;
    let best = { squares: Number.POSITIVE_INFINITY, found: turn, from: last.fix };
    for (const { from, led, turned } of onsets) {
      if (phoneMayTurn) otherwise = Math.min(otherwise, turned.with(scale).solve().squares);
      const { squares, found } = led.with(scale).solve();
      if (squares < best.squares) best = { squares, found, from };
    }
    const { squares, found, from } = best;
    if (otherwise - squares < gain || squares > MOST_LEFT * this.equations) return null;
    const [a, b, e, n] = found;
    const forS = (last.fix.tUs - from.tUs) / 1_000_000;
    const leastM = Math.max(ledM, LEAST_MPS * forS, LEAST_SHARE * (last.fix.distanceM - from.distanceM));
    const isDrag = hypot(e, n) * forS >= leastM && Math.abs(hypot(a, b) - 1) <= MOST_SCALE;
    return isDrag ? { sinceUs: from.tUs, e, n } : null;
  }
}

/** On the car's own track; null where that is broken, and after a gap. */
function ownVelocity({ tUs, track: from }: ToldFix, { tUs: nowUs, track: to }: ToldFix): Velocity | null {
  const dtS = (nowUs - tUs) / 1_000_000;
  if (!from || from.epoch !== to?.epoch || !(dtS > 0 && dtS <= LONGEST_GAP_S)) return null;
  return { e: (to.e - from.e) / dtS, n: (to.n - from.n) / dtS };
}

function directionOf({ e, n }: Velocity): Velocity {
  const speedMps = hypot(e, n);
  return speedMps > 1 ? { e: e / speedMps, n: n / speedMps } : { e: 1, n: 0 };
}

function dot(a: Velocity, b: Velocity): number {
  return a.e * b.e + a.n * b.n;
}

function toTheLeft({ e, n }: Velocity): Velocity {
  return { e: -n, n: e };
}

function scaled({ e, n }: Velocity, by: number): Velocity {
  return { e: by * e, n: by * n };
}
