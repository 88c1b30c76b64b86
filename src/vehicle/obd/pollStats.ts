/*
 * Smooths the rate of the polls, keeps the newest 100 latencies and the times of errors, and
 * condenses them into one snapshot on request, with the times passed in by the caller in
 * microseconds.
 */
import type { PollStats } from './samples';

const KEPT_LATENCIES = 100;
const RATE_TIME_CONSTANT_US = 2_000_000;
const ERRORS_KEPT_US = 60_000_000;

/** Rate, latency and recent errors of the speed polls. */
export class PollStatsTracker {
  private previousUs: number | null = null;
  private rateHz = 0;
  private latenciesMs: number[] = [];
  private errorTimesUs: number[] = [];

  constructor(public capHz: number) {}

  /** Failed polls count for the rate like good ones. */
  onSpeedPoll(rxUs: number, latencyUs: number, ok: boolean): void {
    const dtUs = this.previousUs === null ? 0 : rxUs - this.previousUs;
    if (dtUs > 0) {
      const momentaryHz = 1_000_000 / dtUs;
      // The first interval sets the rate outright. Later ones weigh by their length: 0.5 s closes
      // about 22 % of the gap to the new value.
      const factor = this.rateHz === 0 ? 1 : 1 - Math.exp(-dtUs / RATE_TIME_CONSTANT_US);
      this.rateHz += factor * (momentaryHz - this.rateHz);
    }
    this.previousUs = rxUs;
    this.latenciesMs.push(latencyUs / 1000);
    if (this.latenciesMs.length > KEPT_LATENCIES) this.latenciesMs.shift();
    if (!ok) this.onError(rxUs);
  }

  onError(tUs: number): void {
    this.errorTimesUs.push(tUs);
  }

  /** Polling stands still on purpose, so there is no rate to measure. */
  pause(): void {
    // Otherwise the whole pause would count as one very long interval.
    this.previousUs = null;
    this.rateHz = 0;
  }

  snapshot(nowUs: number): PollStats {
    this.errorTimesUs = this.errorTimesUs.filter(tUs => nowUs - tUs <= ERRORS_KEPT_US);
    const sorted = this.latenciesMs.toSorted((a, b) => a - b);
    // Of 60 latencies the median is the one at index 30; without any the result is 0.
    const quantile = (q: number) => sorted[Math.min(sorted.length - 1, Math.floor(q * sorted.length))] ?? 0;
    return {
      speedHz: this.rateHz,
      latencyP50Ms: quantile(0.5),
      latencyP95Ms: quantile(0.95),
      errorsLastMinute: this.errorTimesUs.length,
      speedCapHz: this.capHz,
    };
  }
}
