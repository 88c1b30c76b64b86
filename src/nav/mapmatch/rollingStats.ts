/** Mean and spread of the last `size` values, kept up with each value instead of summed anew. */
export class RollingStats {
  private readonly values: Float64Array;
  private count = 0;
  private next = 0;
  private sum = 0;
  private sumOfSquares = 0;

  constructor(private readonly size: number) {
    this.values = new Float64Array(size);
  }

  push(value: number): void {
    this.sum += value;
    this.sumOfSquares += value * value;
    if (this.full) {
      const oldest = this.values[this.next];
      this.sum -= oldest;
      this.sumOfSquares -= oldest * oldest;
    } else {
      this.count += 1;
    }
    this.values[this.next] = value;
    this.next = this.next + 1 < this.size ? this.next + 1 : 0;
  }

  get full(): boolean {
    return this.count >= this.size;
  }

  /** 0 while empty. */
  get mean(): number {
    return this.count === 0 ? 0 : this.sum / this.count;
  }

  /** Standard deviation of the sample; infinite below two values. */
  get std(): number {
    if (this.count < 2) return Number.POSITIVE_INFINITY;
    const squares = this.sumOfSquares - (this.sum * this.sum) / this.count;
    return Math.sqrt(Math.max(0, squares / (this.count - 1)));
  }

  reset(): void {
    this.count = 0;
    this.next = 0;
    this.sum = 0;
    this.sumOfSquares = 0;
  }
}
