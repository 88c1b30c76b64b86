/** Fixes that differ by less than this from one another in their delay are told by the same clocks. */
const STEADY_MS = 500;
/** So many fixes, spread over this time, show what the clocks differ: one may be old, and so may a burst. */
const FIXES_TO_LEARN = 3;
const SPREAD_MS = 1500;
/** Phones take up to this long to pass on a fix: more, or less than no time, must be the clock's fault. */
const LONGEST_DELAY_MS = 500;
const USUAL_DELAY_MS = 200;

/** Fixes of like delay: the smallest delay, how many they are, and when the first of them came. */
interface Steady {
  delayMs: number;
  fixes: number;
  sinceMs: number;
}

/**
 * Tells the age of satellite fixes by a phone's clock that may be many seconds wrong: fixes carry the satellites' own
 * time. A long delay that stays the same from fix to fix is no delay, but what the two clocks differ.
 */
export class FixClock {
  /** By how much the phone's clock is ahead of the fixes'. */
  private aheadMs = 0;
  private steady: Steady | null = null;

  /** The age of a fix with that time, which arrives now; both in UTC milliseconds. */
  ageMs(fixMs: number, nowMs: number): number {
    const delayMs = nowMs - fixMs;
    const { steady } = this;
    if (!steady || Math.abs(delayMs - steady.delayMs) > STEADY_MS) {
      // Late fixes, or one of the clocks was set: only the next ones tell which.
      this.steady = { delayMs, fixes: 1, sinceMs: nowMs };
    } else {
      steady.fixes++;
      steady.delayMs = Math.min(steady.delayMs, delayMs);
      if (steady.fixes >= FIXES_TO_LEARN && nowMs - steady.sinceMs >= SPREAD_MS) {
        const isRight = steady.delayMs >= 0 && steady.delayMs <= LONGEST_DELAY_MS;
        this.aheadMs = isRight ? 0 : steady.delayMs - USUAL_DELAY_MS;
      }
    }
    return Math.max(0, delayMs - this.aheadMs);
  }
}
