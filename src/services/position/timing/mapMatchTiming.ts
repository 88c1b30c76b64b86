import type { MatcherTimes } from '../../../nav/mapmatch/host/navigatorHost';
import { type TimingSummary, UpdateTiming } from './updateTiming';

interface Sum {
  count: number;
  totalMs: number;
  maxMs: number;
}

const nothing = (): Sum => ({ count: 0, totalMs: 0, maxMs: 0 });

/** How long the map matcher works: over a drive for a line in the trip log, and between two of its rows. */
export class MapMatchTiming {
  private updates = new UpdateTiming();
  private starts = nothing();
  private interval = nothing();
  /** When the drive's first duration came. */
  private sinceMs = 0;

  constructor(private readonly nowMs: () => number) {}

  /** Takes the matcher's durations over and empties its lists. */
  drain(source: MatcherTimes | null | undefined): void {
    if (!source || source.updateTimes.length + source.startTimes.length === 0) return;
    if (this.updates.count + this.starts.count === 0) this.sinceMs = this.nowMs();
    for (const ms of source.startTimes.splice(0)) add(this.starts, ms);
    for (const ms of source.updateTimes.splice(0)) {
      this.updates.add(ms);
      add(this.interval, ms);
    }
  }

  /** `share`: of all the time since the drive's first duration. */
  summary(): (TimingSummary & { share: number }) | null {
    const summary = this.updates.summary();
    if (!summary) return null;
    const workMs = summary.totalMs + this.starts.totalMs;
    return { ...summary, share: workMs / Math.max(1, this.nowMs() - this.sinceMs) };
  }

  endDrive(): string | null {
    const summary = this.summary();
    const { starts } = this;
    this.updates = new UpdateTiming();
    this.starts = nothing();
    if (!summary) return null;
    const { count, p50Ms, p99Ms, maxMs, share, overBudget } = summary;
    const times = `p50 ${inMs(p50Ms)}, p99 ${inMs(p99Ms)}, max ${inMs(maxMs)}`;
    const line = `mm timing: ${count} updates, ${times}, ${(100 * share).toFixed(2)} % of the time, ${overBudget} over 5 ms`;
    if (starts.count === 0) return line;
    return `${line}; ${starts.count} start${starts.count === 1 ? '' : 's'}, slowest ${inMs(starts.maxMs)}`;
  }

  /** The updates since the last call. */
  takeInterval(): { count: number; totalUs: number; maxUs: number } {
    const { count, totalMs, maxMs } = this.interval;
    this.resetInterval();
    return { count, totalUs: 1000 * totalMs, maxUs: 1000 * maxMs };
  }

  resetInterval(): void {
    this.interval = nothing();
  }
}

function add(sum: Sum, ms: number): void {
  sum.count++;
  sum.totalMs += ms;
  sum.maxMs = Math.max(sum.maxMs, ms);
}

const inMs = (ms: number) => `${ms.toFixed(ms < 10 ? 2 : 0)} ms`;
