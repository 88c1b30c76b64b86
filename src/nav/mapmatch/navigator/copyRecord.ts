/** Settings of the tests how well copies of the filter keep to true fixes. Each copy is tested at two ages. */
export const DEFAULT_COPY_RECORD = {
  /** Before the first test at this age no copy refutes a fix. */
  provenUs: 15_000_000,
  /** How good the gyro is shows only after a longer way. */
  provenForLongUs: 60_000_000,
  /** At that age copies that were less sure of the speed's scale tell nothing. */
  provenScaleSigma: 0.008,
  /** The latest so many tests count. */
  provenKept: 7,
  /**
   * The first tests may have been taken on fixes that were led away already. Until there are more than so many, the copies
   * count as being as good as they claim.
   */
  fewProven: 2,
  /** From so many tests on copies count for as good as they were: most gyros are truer than the filter dares to believe. */
  provenEnough: 5,
  leastInflation: 0.25,
  // The same for the tests after a long way.
  longProvenEnough: 3,
  leastLongInflation: 0.06,
  /** That is forgotten slowly: each new copy trusts it less than the last by this factor. */
  provenFades: 1.25,
};

/** The squared errors of a copy as shares of what it claims, as far as earlier ones tell; 1 when they don't. */
export interface Deflation {
  soon: number;
  forLong: number;
}

export const NOTHING_PROVEN: Deflation = { soon: 1, forLong: 1 };

/** The median of a squared error in two dimensions, when the variance is right. */
const MEDIAN_NIS = 2 * Math.LN2;

/** The squared error to expect of the worst of five copies or a few more. */
const WORST_NIS = 4.5;

/** How well the copies of the filter kept to the fixes, as squared errors in units of the variance that they claimed. */
export class CopyRecord {
  private soon: readonly number[] = [];
  private forLong: readonly number[] = [];

  constructor(private readonly config: typeof DEFAULT_COPY_RECORD) {}

  noteSoon(nis: number): void {
    this.soon = [...this.soon, nis].slice(-this.config.provenKept);
  }

  noteForLong(nis: number): void {
    this.forLong = [...this.forLong, nis].slice(-this.config.provenKept);
  }

  /**
   * Instruments can be worse than the filter believes: wheels whose tyres are not known yet, a phone that slides in its
   * mount. Then copies have been off for a while, and the next ones have to be farther from a fix to refute it.
   */
  get inflation(): number {
    const { soon } = this;
    if (soon.length === 0) return Number.POSITIVE_INFINITY;
    const middle = soon.toSorted((a, b) => a - b)[(soon.length - 1) >> 1];
    return Math.max(1, middle / MEDIAN_NIS);
  }

  /** In place of `inflation`, for fixes beyond all reflections. */
  farInflation({ soon }: Deflation): number {
    const early = this.soon.length > 0 && this.soon.length <= this.config.fewProven;
    return early || soon < 1 ? soon : this.inflation;
  }

  /** What a new copy may trust. */
  following(last: Deflation | undefined): Deflation {
    const now = this.deflation;
    return { soon: now.soon, forLong: Math.min(now.forLong, this.config.provenFades * (last?.forLong ?? 1)) };
  }

  /** False fixes only make copies look worse, so each keeps the best figures that it ever had. */
  best(known: Deflation): Deflation {
    const now = this.deflation;
    return { soon: Math.min(known.soon, now.soon), forLong: Math.min(known.forLong, now.forLong) };
  }

  /** How much truer than claimed even the worst of the copies before was. */
  private get deflation(): Deflation {
    const { provenEnough, leastInflation, longProvenEnough, leastLongInflation } = this.config;
    return {
      soon: worstOf(this.soon, provenEnough, leastInflation),
      forLong: worstOf(this.forLong, longProvenEnough, leastLongInflation),
    };
  }
}

function worstOf(record: readonly number[], enough: number, least: number): number {
  return record.length < enough ? 1 : Math.min(1, Math.max(least, Math.max(...record) / WORST_NIS));
}
