import { RowQueue } from '../../../nav/mapmatch/rowQueue';

/** Column 0 of each row is how long its values lasted. */
const DT = 0;

/** Means over the last `windowS` seconds, each value weighted by how long it lasted. */
export class BoxMean {
  private readonly rows: RowQueue;
  private readonly sums: Float64Array;
  private spanS = 0;

  constructor(
    channels: number,
    private readonly windowS: number,
  ) {
    this.rows = new RowQueue(channels + 1);
    this.sums = new Float64Array(channels);
  }

  push(dtS: number, values: readonly number[]): void {
    const { rows, sums } = this;
    rows.append();
    const newest = rows.length - 1;
    rows.set(newest, DT, dtS);
    this.spanS += dtS;
    for (let i = 0; i < sums.length; i++) {
      rows.set(newest, i + 1, values[i]);
      sums[i] += values[i] * dtS;
    }
    while (rows.length > 1 && this.spanS - rows.get(0, DT) >= this.windowS) this.dropOldest();
  }

  private dropOldest(): void {
    const { rows, sums } = this;
    const dtS = rows.get(0, DT);
    this.spanS -= dtS;
    for (let i = 0; i < sums.length; i++) sums[i] -= rows.get(0, i + 1) * dtS;
    rows.dropFirst();
  }

  /** Nearly enough seconds for a mean that means something. */
  get full(): boolean {
    return this.spanS >= 0.9 * this.windowS;
  }

  /** 0 while empty. */
  mean(channel: number): number {
    return this.spanS > 0 ? this.sums[channel] / this.spanS : 0;
  }

  reset(): void {
    this.rows.clear();
    this.sums.fill(0);
    this.spanS = 0;
  }
}
