/** A queue of rows of numbers in one buffer, which grows to the longest queue seen and then allocates no more. */
export class RowQueue {
  private rows: Float64Array;
  private first = 0;
  length = 0;

  constructor(private readonly columns: number) {
    this.rows = new Float64Array(16 * columns);
  }

  /** Adds a row for the caller to `set`: each number of it, since what stands there is old. */
  append(): void {
    if (this.length * this.columns === this.rows.length) this.grow();
    this.length += 1;
  }

  get(row: number, column: number): number {
    return this.rows[this.offset(row) + column];
  }

  set(row: number, column: number, value: number): void {
    this.rows[this.offset(row) + column] = value;
  }

  dropFirst(): void {
    this.first = this.offset(1);
    this.length -= 1;
  }

  clear(): void {
    this.length = 0;
  }

  private offset(row: number): number {
    // Faster than the remainder of a division, and it is asked for thousands of times a second.
    const at = this.first + row * this.columns;
    return at < this.rows.length ? at : at - this.rows.length;
  }

  private grow(): void {
    const rows = new Float64Array(this.rows.length * 2);
    rows.set(this.rows.subarray(this.first));
    rows.set(this.rows.subarray(0, this.first), this.rows.length - this.first);
    this.rows = rows;
    this.first = 0;
  }
}
