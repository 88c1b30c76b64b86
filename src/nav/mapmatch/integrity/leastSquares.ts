/** An unknown stays 0 when the equations say hardly more of it than of the ones before it. */
const LEAST_SHARE = 1e-6;

/** Equations with errors, taken one by one, and the values that suit them all best. */
export class LeastSquares {
  /** Sums of products of the columns; the last column is the right side. */
  private readonly sums: Float64Array;
  private readonly columns: number;

  constructor(private readonly unknowns: number) {
    this.columns = unknowns + 1;
    this.sums = new Float64Array(this.columns * this.columns);
  }

  copy(): LeastSquares {
    const copy = new LeastSquares(this.unknowns);
    copy.sums.set(this.sums);
    return copy;
  }

  with(equation: readonly number[]): LeastSquares {
    const copy = this.copy();
    copy.add(equation);
    return copy;
  }

  /** An equation: its factors, then its right side, all in units of its error. */
  add(equation: readonly number[]): void {
    const { sums, columns } = this;
    for (let i = 0; i < columns; i++) {
      for (let j = i; j < columns; j++) sums[i * columns + j] += equation[i] * equation[j];
    }
  }

  /** The values, and the sum of the squared errors that they leave. */
  solve(): { found: number[]; squares: number } {
    const { sums, columns, unknowns } = this;
    const rest = sums.slice();
    const pivots: number[] = [];
    for (let i = 0; i < unknowns; i++) {
      const pivot = rest[i * columns + i];
      pivots.push(pivot > LEAST_SHARE * sums[i * columns + i] ? pivot : 0);
      if (pivots[i] === 0) continue;
      for (let j = i + 1; j < columns; j++) {
        const share = rest[i * columns + j] / pivot;
        for (let k = j; k < columns; k++) rest[j * columns + k] -= share * rest[i * columns + k];
      }
    }
    const found = new Array<number>(unknowns).fill(0);
    for (let i = unknowns - 1; i >= 0; i--) {
      if (pivots[i] === 0) continue;
      let value = rest[i * columns + unknowns];
      for (let j = i + 1; j < unknowns; j++) value -= rest[i * columns + j] * found[j];
      found[i] = value / pivots[i];
    }
    return { found, squares: rest[columns * columns - 1] };
  }
}
