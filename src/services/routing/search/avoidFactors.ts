import { KeyIndex } from './stateTable';

/** The factors on driving times by edge; a map of such large numbers would be slow to ask. */
export class AvoidFactors {
  /** At most 1: how much faster than its speed the fastest road may seem. */
  readonly smallest: number;
  private readonly index: KeyIndex;
  private readonly factors: Float64Array;

  constructor(byEdge: ReadonlyMap<number, number>) {
    this.index = new KeyIndex(byEdge.size);
    this.factors = Float64Array.from(byEdge.values());
    let i = 0;
    for (const edge of byEdge.keys()) this.index.set(edge, i++);
    this.smallest = this.factors.reduce((least, factor) => Math.min(least, factor), 1);
  }

  factor(edge: number): number {
    const at = this.index.get(edge);
    return at < 0 ? 1 : this.factors[at];
  }
}
