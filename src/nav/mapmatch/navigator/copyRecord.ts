/** Settings of the test how well copies of the filter keep to true fixes. */
export const DEFAULT_COPY_RECORD = {
  /** Each copy is tested at this age. Before the first test none refutes a fix. */
  provenUs: 15_000_000,
  /** The latest so many tests count. */
  provenKept: 7,
  /**
   * The first tests may have been taken on fixes that were led away already. Until there are more than so many, the copies
   * count as being as good as they claim.
   */
  fewProven: 2,
};

/** The median of a squared error in two dimensions, when the variance is right. */
const MEDIAN_NIS = 2 * Math.LN2;

/** How well the copies of the filter kept to the fixes, as squared errors in units of the variance that they claimed. */
export class CopyRecord {
  private tests: readonly number[] = [];

  constructor(private readonly config: typeof DEFAULT_COPY_RECORD) {}

  note(nis: number): void {
    this.tests = [...this.tests, nis].slice(-this.config.provenKept);
  }

  /**
   * Instruments can be worse than the filter believes: wheels whose tyres are not known yet, a phone that slides in its
   * mount. Then copies have been off for a while, and the next ones have to be farther from a fix to refute it. They never count
   * as better than they claim: a receiver that was good for minutes errs by tens of metres in the next.
   */
  get inflation(): number {
    const { tests } = this;
    if (tests.length === 0) return Number.POSITIVE_INFINITY;
    const middle = tests.toSorted((a, b) => a - b)[(tests.length - 1) >> 1];
    return Math.max(1, middle / MEDIAN_NIS);
  }

  /** In place of `inflation`, for fixes beyond all reflections. */
  get farInflation(): number {
    const { length } = this.tests;
    return length > 0 && length <= this.config.fewProven ? 1 : this.inflation;
  }
}
