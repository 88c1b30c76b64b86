import { elapsedMs } from './elapsed';
import type { SpeedLimit } from './speedAhead';

/** A limit must last this long to be shown where none is shown. */
const FIRST_MS = 1000;
/** A limit, or none, must last this long to take the place of another limit. */
const CHANGE_MS = 2000;

/** Keeps the shown limit from flickering while the car passes side roads and bridges. */
export class LimitHold {
  private shown: SpeedLimit | null = null;
  private pending: { limit: SpeedLimit | null; sinceMs: number } | null = null;

  /** Takes the limit found now and gives the one to show. */
  update(limit: SpeedLimit | null, nowMs: number): SpeedLimit | null {
    if (limit?.kph === this.shown?.kph) {
      this.shown = limit;
      this.pending = null;
      return limit;
    }
    if (!this.pending || this.pending.limit?.kph !== limit?.kph) this.pending = { limit, sinceMs: nowMs };
    if (elapsedMs(this.pending.sinceMs, nowMs) >= (this.shown ? CHANGE_MS : FIRST_MS)) {
      this.shown = this.pending.limit;
      this.pending = null;
    }
    return this.shown;
  }

  /** Another limit waits to be shown: ask again soon, even if the car stands. */
  waiting(): boolean {
    return this.pending !== null;
  }

  reset(): void {
    this.shown = null;
    this.pending = null;
  }
}
