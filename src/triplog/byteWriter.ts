const FIRST_CAPACITY = 65_536;
const TWO_POW_32 = 2 ** 32;

/**
 * A growing buffer of little-endian numbers. Integers are cut to whole numbers and taken modulo their width,
 * NaN and infinities as 0: `DataView` does that by itself up to 32 bits.
 */
export class ByteWriter {
  /** Bytes since the last `take`. */
  length = 0;
  private buffer = new Uint8Array(FIRST_CAPACITY);
  private view = new DataView(this.buffer.buffer);

  u8(value: number): void {
    const at = this.advance(1);
    this.view.setUint8(at, value);
  }

  i8(value: number): void {
    this.u8(value);
  }

  u16(value: number): void {
    const at = this.advance(2);
    this.view.setUint16(at, value, true);
  }

  i16(value: number): void {
    this.u16(value);
  }

  u32(value: number): void {
    const at = this.advance(4);
    this.view.setUint32(at, value, true);
  }

  i32(value: number): void {
    this.u32(value);
  }

  /** Two halves, since a `BigInt` for every time stamp would cost more than the rest of a record. */
  i64(value: number): void {
    const whole = Math.trunc(value);
    this.u32(whole);
    this.u32(Math.floor(whole / TWO_POW_32));
  }

  /** Nothing here is negative on purpose, so such a value becomes 0 and not an enormous one. */
  u64(value: number): void {
    this.i64(Math.max(0, value));
  }

  f32(value: number): void {
    const at = this.advance(4);
    this.view.setFloat32(at, value, true);
  }

  f64(value: number): void {
    const at = this.advance(8);
    this.view.setFloat64(at, value, true);
  }

  bytes(bytes: Uint8Array): void {
    const at = this.advance(bytes.length);
    this.buffer.set(bytes, at);
  }

  patchU16(offset: number, value: number): void {
    this.view.setUint16(offset, value, true);
  }

  /** A copy of what was written; the buffer is empty again and keeps its size. */
  take(): Uint8Array<ArrayBuffer> {
    const taken = this.buffer.slice(0, this.length);
    this.length = 0;
    return taken;
  }

  /** Makes room and gives the place to write to. */
  private advance(count: number): number {
    const at = this.length;
    const end = at + count;
    if (end > this.buffer.length) this.grow(end);
    this.length = end;
    return at;
  }

  private grow(needed: number): void {
    let capacity = this.buffer.length;
    while (capacity < needed) capacity *= 2;
    const grown = new Uint8Array(capacity);
    grown.set(this.buffer.subarray(0, this.length));
    this.buffer = grown;
    this.view = new DataView(grown.buffer);
  }
}
