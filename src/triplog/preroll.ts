import type { TripLogWriter } from './ulog/writer';

/** Writes one record, now or when there is a file for it. */
export type Write = (writer: TripLogWriter) => void;

const KEPT_US = 30_000_000;

/** The last half minute before a trip: what woke the car up, and where it stood. */
export class Preroll {
  /** In the order they came, which need not be that of their times. */
  private records: { tUs: number; write: Write }[] = [];

  add(tUs: number, write: Write): void {
    this.records.push({ tUs, write });
  }

  expire(nowUs: number): void {
    this.records = this.records.filter(({ tUs }) => tUs >= nowUs - KEPT_US);
  }

  clear(): void {
    this.records = [];
  }

  /** What belongs to a trip that begins then, and when its file begins. */
  take(startedUs: number): { startUs: number; writes: Write[] } {
    this.expire(startedUs);
    const { records } = this;
    this.records = [];
    return {
      startUs: records.reduce((earliestUs, { tUs }) => Math.min(earliestUs, tUs), startedUs),
      writes: records.map(({ write }) => write),
    };
  }
}
