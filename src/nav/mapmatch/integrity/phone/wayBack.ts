import { LocalFrame } from '../../../geo/frame';
import { hypot } from '../../../geo/portableMath';
import type { Push, UnfeltPushes, Velocity } from '../feltFix';
import type { SeenFix } from '../seenFix';

/** The phone's errors hardly look like a larger push at the moment of the jump. */
const LEAST_MPS = 0.5;
/** In many minutes some do. */
const LEAST_BEFORE_MPS = 1.5;
/** A push leads the fixes over no less than such a share of the way to where they jump from. */
const LEAST_SHARE = 0.6;
/** Nobody leads fixes away unnoticed for longer. */
const LONGEST_DRAG_US = 900_000_000;

/** After a longer gap the car itself has gone a good part of the way. */
const LONGEST_GAP_US = 2_500_000;
/** Later nobody will tell any more whether the phone felt a push. */
const TOLD_AFTER_US = 10_000_000;

/** Two jumps that differ by no more undo each other: the errors of four fixes. */
const SAME_JUMP_M = 60;

/** Where a jump leads, in metres. */
export interface Offset {
  e: number;
  n: number;
}

/** What the fixes on either side of a jump tell. */
interface Drive {
  /** The car's velocity. */
  moving: Velocity;
  /** When the first of them was believed. */
  sinceUs: number;
}

interface Jump extends Offset {
  atUs: number;
  /** When the fixes before it may have begun to be led away. */
  sinceUs: number;
}

/**
 * Tells true fixes that return after others were led away slowly from false ones that leap aside and then move like the car. Who leads
 * fixes away pushes them when he begins and when he ends, and the phone feels nothing of it. A leap changes no velocity.
 */
export class WayBack {
  /** What is known of the latest jump. "unknown": the phone could not tell. */
  word: 'waiting' | 'returned' | 'leapt' | 'unknown' = 'unknown';
  private jump: Jump | null = null;
  /** The leap of those that are believed now. */
  private believed: Jump | null = null;

  jumped(from: SeenFix, to: SeenFix, { moving, sinceUs }: Drive): void {
    this.jump = null;
    this.word = 'unknown';
    const gapUs = to.tUs - from.tUs;
    if (gapUs > LONGEST_GAP_US) return;
    const [toE, toN] = new LocalFrame(from).toEnu(to);
    const e = toE - (moving.e * gapUs) / 1_000_000;
    const n = toN - (moving.n * gapUs) / 1_000_000;
    const { believed } = this;
    // The fixes before that leap and after this one tell of the same drive.
    if (believed && undoes({ e, n }, believed)) {
      this.word = 'returned';
      return;
    }
    this.jump = { atUs: to.tUs, e, n, sinceUs: Math.max(sinceUs, to.tUs - LONGEST_DRAG_US) };
    this.word = 'waiting';
  }

  /** The fixes after the jump are believed. */
  proven(): void {
    this.believed = this.word === 'returned' ? null : this.jump;
  }

  /** Takes the time of each fix and what the phone did not feel by then. */
  note(tUs: number, unfelt?: UnfeltPushes): void {
    const { jump } = this;
    if (this.word !== 'waiting' || !jump) return;
    const latest = unfelt?.latest;
    if (latest && latest.tUs >= jump.atUs) {
      this.word = isLedBack(jump, latest, unfelt.pushes) ? 'returned' : 'leapt';
    } else if (!unfelt || tUs - jump.atUs > TOLD_AFTER_US) {
      this.word = 'unknown';
    }
  }
}

/** Whether a jump leads back to where another one came from. */
export function undoes(jump: Offset, earlier: Offset): boolean {
  return hypot(jump.e + earlier.e, jump.n + earlier.n) <= SAME_JUMP_M;
}

/** `atJump`: what the phone did not feel at that moment. */
function isLedBack({ e, n, atUs, sinceUs }: Jump, atJump: Velocity, before: readonly Push[]): boolean {
  const awayM = hypot(e, n);
  const along = (push: Velocity) => (push.e * e + push.n * n) / awayM;
  const leadsSoFar = (speedMps: number, fromUs: number) =>
    (speedMps * (atUs - fromUs)) / 1_000_000 >= LEAST_SHARE * awayM;
  const endMps = along(atJump);
  if (endMps >= LEAST_MPS && leadsSoFar(endMps, sinceUs)) return true;
  return before.some(push => -along(push) >= LEAST_BEFORE_MPS && leadsSoFar(-along(push), push.tUs));
}
