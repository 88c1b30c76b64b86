import { hypot } from '../../../geo/portableMath';
import type { Offset } from '../believedJump';
import type { Push, UnfeltPushes, Velocity } from '../feltFix';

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

/** Where fixes jump to, from where the ones before led. */
export interface Jump extends Offset {
  /** The times of the fixes on both sides. */
  fromUs: number;
  atUs: number;
}

/**
 * Tells true fixes that return after others were led away slowly from false ones that leap aside and then move like the car. Who leads
 * fixes away pushes them when he begins and when he ends, and the phone feels nothing of it. A leap changes no velocity.
 */
export class WayBack {
  /** What is known of the latest jump. "unknown": the phone could not tell. */
  word: 'waiting' | 'returned' | 'leapt' | 'unknown' = 'unknown';
  private jump: Jump | null = null;
  /** When the fixes before it may have begun to be led away. */
  private sinceUs = 0;

  /** `firstUs`: when the first fix was believed. */
  jumped(jump: Jump, firstUs: number): void {
    this.jump = jump;
    this.sinceUs = Math.max(firstUs, jump.atUs - LONGEST_DRAG_US);
    this.word = jump.atUs - jump.fromUs > LONGEST_GAP_US ? 'unknown' : 'waiting';
  }

  /** Takes the time of each fix and what the phone did not feel by then. */
  note(tUs: number, unfelt?: UnfeltPushes): void {
    const { jump } = this;
    if (this.word !== 'waiting' || !jump) return;
    const latest = unfelt?.latest;
    if (latest && latest.tUs >= jump.atUs) {
      this.word = isLedBack(jump, this.sinceUs, latest, unfelt.pushes) ? 'returned' : 'leapt';
    } else if (!unfelt || tUs - jump.atUs > TOLD_AFTER_US) {
      this.word = 'unknown';
    }
  }
}

/** `atJump`: what the phone did not feel at that moment. */
function isLedBack(
  { e, n, atUs }: Jump,
  sinceUs: number,
  atJump: Velocity,
  before: readonly Push[],
): boolean {
  const awayM = hypot(e, n);
  const along = (push: Velocity) => (push.e * e + push.n * n) / awayM;
  const leadsSoFar = (speedMps: number, fromUs: number) =>
    (speedMps * (atUs - fromUs)) / 1_000_000 >= LEAST_SHARE * awayM;
  const endMps = along(atJump);
  if (endMps >= LEAST_MPS && leadsSoFar(endMps, sinceUs)) return true;
  return before.some(push => -along(push) >= LEAST_BEFORE_MPS && leadsSoFar(-along(push), push.tUs));
}
