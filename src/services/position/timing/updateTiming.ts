const BUCKETS = 300;
const SMALLEST_MS = 0.001;
/** Each bucket reaches this much farther than the one before, so a quantile is true to 5 %. */
const GROWTH = 1.05;

export interface TimingSummary {
  count: number;
  p50Ms: number;
  p99Ms: number;
  maxMs: number;
  totalMs: number;
  overBudget: number;
}

/** Durations as a histogram of fixed size. */
export class UpdateTiming {
  count = 0;
  totalMs = 0;
  maxMs = 0;
  overBudget = 0;
  private readonly histogram = new Uint32Array(BUCKETS);

  constructor(readonly budgetMs = 5) {}

  add(ms: number): void {
    const x = Math.max(0, ms);
    this.count++;
    this.totalMs += x;
    this.maxMs = Math.max(this.maxMs, x);
    if (x > this.budgetMs) this.overBudget++;
    const bucket = x <= SMALLEST_MS ? 0 : Math.ceil(Math.log(x / SMALLEST_MS) / Math.log(GROWTH));
    this.histogram[Math.min(BUCKETS - 1, bucket)]++;
  }

  quantile(share: number): number {
    const target = Math.max(1, Math.ceil(share * this.count));
    let seen = 0;
    // The last bucket has no upper edge.
    for (let i = 0; i < BUCKETS - 1; i++) {
      seen += this.histogram[i];
      if (seen >= target) return Math.min(this.maxMs, SMALLEST_MS * GROWTH ** i);
    }
    return this.maxMs;
  }

  summary(): TimingSummary | null {
    const { count, totalMs, maxMs, overBudget } = this;
    if (count === 0) return null;
    return { count, p50Ms: this.quantile(0.5), p99Ms: this.quantile(0.99), maxMs, totalMs, overBudget };
  }
}
