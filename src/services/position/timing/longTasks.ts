import { type LongTask, nowMs, observeLongTasks } from '../../../platform/clock';
import type { Unsubscribe } from '../../../platform/emitter';
import { type TimingSummary, UpdateTiming } from './updateTiming';

/** From this duration on the platform reports a task. */
const LONG_TASK_MS = 50;
/** The platform reports late, so finished work is remembered for a while. */
const REMEMBERED_SPANS = 64;

interface Span {
  name: string;
  startMs: number;
  endMs?: number;
}

interface LabelSum {
  count: number;
  totalMs: number;
  maxMs: number;
}

export interface LongTaskSummary extends TimingSummary {
  spanMs: number;
  byLabel: Map<string, LabelSum>;
}

export interface LongTaskOptions {
  nowMs?: () => number;
  /** Absent where the platform reports no long tasks. */
  observe?: (listener: (tasks: LongTask[]) => void) => Unsubscribe;
}

/** Finds out which work stalls the main runtime: each long task counts for the labelled work it overlaps most. */
export class LongTasks {
  private readonly nowMs: () => number;
  private readonly observe: LongTaskOptions['observe'];
  private readonly finished: Span[] = [];
  private next = 0;
  private readonly open: Span[] = [];
  private timing = new UpdateTiming(LONG_TASK_MS);
  private byLabel = new Map<string, LabelSum>();
  private sinceMs = 0;
  private stop: Unsubscribe | null = null;

  constructor(options: LongTaskOptions = { nowMs, observe: observeLongTasks }) {
    this.nowMs = options.nowMs ?? nowMs;
    this.observe = options.observe;
  }

  start(): void {
    if (this.stop || !this.observe) return;
    this.stop = this.observe(tasks => this.take(tasks));
    this.sinceMs = this.nowMs();
  }

  /** Runs the work and remembers when it ran. */
  label<Result>(name: string, work: () => Result): Result {
    const span: Span = { name, startMs: this.nowMs() };
    this.open.push(span);
    try {
      return work();
    } finally {
      this.open.pop();
      span.endMs = this.nowMs();
      this.finished[this.next] = span;
      this.next = (this.next + 1) % REMEMBERED_SPANS;
    }
  }

  take(tasks: readonly LongTask[]): void {
    for (const { startTime, duration } of tasks) {
      this.timing.add(duration);
      const label = this.workDuring(startTime, startTime + duration);
      const sum = this.byLabel.get(label) ?? { count: 0, totalMs: 0, maxMs: 0 };
      sum.count++;
      sum.totalMs += duration;
      sum.maxMs = Math.max(sum.maxMs, duration);
      this.byLabel.set(label, sum);
    }
  }

  /** Null where the platform reports nothing. */
  summary(): LongTaskSummary | null {
    if (!this.stop) return null;
    const none = { count: 0, p50Ms: 0, p99Ms: 0, maxMs: 0, totalMs: 0, overBudget: 0 };
    const spanMs = Math.max(0, this.nowMs() - this.sinceMs);
    return { ...(this.timing.summary() ?? none), spanMs, byLabel: this.byLabel };
  }

  /** Sums up the drive for the trip log and begins the next one. */
  endDrive(): string | null {
    const summary = this.summary();
    this.timing = new UpdateTiming(LONG_TASK_MS);
    this.byLabel = new Map();
    this.sinceMs = this.nowMs();
    if (!summary) return null;
    const { count, p50Ms, p99Ms, maxMs, totalMs, spanMs, byLabel } = summary;
    const minutes = spanMs / 60_000;
    if (count === 0) return `js long tasks: none in ${minutes.toFixed(1)} min`;
    const rate = minutes > 0 ? (count / minutes).toFixed(1) : '–';
    const share = ((100 * totalMs) / Math.max(1, spanMs)).toFixed(2);
    const labels = [...byLabel]
      .sort(([, a], [, b]) => b.totalMs - a.totalMs)
      .map(([label, sum]) => `${label} ${sum.count} (max ${sum.maxMs.toFixed()} ms)`);
    const times = `p50 ${p50Ms.toFixed()} ms, p99 ${p99Ms.toFixed()} ms, max ${maxMs.toFixed()} ms`;
    return `js long tasks: ${count} (${rate}/min), ${times}, ${share} % of the time; ${labels.join(', ')}`;
  }

  private workDuring(fromMs: number, toMs: number): string {
    let best = { name: 'other', overlapMs: 0 };
    for (const { name, startMs, endMs = this.nowMs() } of [...this.finished, ...this.open]) {
      const overlapMs = Math.min(toMs, endMs) - Math.max(fromMs, startMs);
      if (overlapMs > 0 && overlapMs >= best.overlapMs) best = { name, overlapMs };
    }
    return best.name;
  }
}

/** Of the main runtime; the composition root starts it. */
export const jsLongTasks = new LongTasks();
