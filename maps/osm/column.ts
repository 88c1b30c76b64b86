type Numbers = Float64Array | Int32Array | Uint32Array;

/**
 * Numbers that are added one by one. They lie outside of the engine's own memory, where a list of more than about
 * a hundred million ends the process.
 */
export class Column<N extends Numbers> {
  length = 0;

  constructor(private numbers: N) {}

  push(value: number): void {
    if (this.length === this.numbers.length) {
      const larger = new (this.numbers.constructor as new (length: number) => N)(2 * this.length);
      larger.set(this.numbers);
      this.numbers = larger;
    }
    this.numbers[this.length++] = value;
  }

  finish(): N {
    return this.numbers.subarray(0, this.length) as N;
  }
}

const FIRST_LENGTH = 1024;

export const integers = () => new Column(new Int32Array(FIRST_LENGTH));
/** From 0 to 4,294,967,295. */
export const indexes = () => new Column(new Uint32Array(FIRST_LENGTH));
/** OpenStreetMap's ids have outgrown 32 bits. */
export const ids = () => new Column(new Float64Array(FIRST_LENGTH));
