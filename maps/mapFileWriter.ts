import { createHash } from 'node:crypto';

/** Writes little-endian numbers one after another into a buffer that grows. */
export class MapFileWriter {
  private bytes = new Uint8Array(1 << 16);
  private view = new DataView(this.bytes.buffer);
  private at = 0;

  /** Number of bytes written, which is the offset of the next one. */
  get length(): number {
    return this.at;
  }

  u8(value: number): void {
    const at = this.advance(1);
    this.view.setUint8(at, value);
  }

  u16(value: number): void {
    const at = this.advance(2);
    this.view.setUint16(at, value, true);
  }

  u32(value: number): void {
    const at = this.advance(4);
    this.view.setUint32(at, value, true);
  }

  i32(value: number): void {
    const at = this.advance(4);
    this.view.setInt32(at, value, true);
  }

  f32(value: number): void {
    const at = this.advance(4);
    this.view.setFloat32(at, value, true);
  }

  /** ASCII text, padded with zeros to a fixed width. */
  ascii(text: string, width = text.length): void {
    for (let i = 0; i < width; i++) this.u8(i < text.length ? text.charCodeAt(i) : 0);
  }

  raw(bytes: Uint8Array): void {
    const start = this.advance(bytes.length);
    this.bytes.set(bytes, start);
  }

  /** Fills in a number whose value was not known when its place was written. */
  patchU32(offset: number, value: number): void {
    this.view.setUint32(offset, value, true);
  }

  /** Fills up with zeros to a multiple of 4, where tables of numbers begin. */
  align(): void {
    while (this.at % 4 !== 0) this.u8(0);
  }

  /** Marks the file with a number made of its content, so that a rebuild from the same data is the same file. */
  stamp(offset: number): void {
    this.patchU32(offset, createHash('md5').update(this.bytes.subarray(0, this.at)).digest().readUInt32LE());
  }

  finish(): Uint8Array<ArrayBuffer> {
    return this.bytes.slice(0, this.at);
  }

  /** Makes room for some bytes and tells where they go. It may replace `view`, so it is called first. */
  private advance(count: number): number {
    const start = this.at;
    this.at += count;
    if (this.at > this.bytes.length) {
      const larger = new Uint8Array(Math.max(this.at, 2 * this.bytes.length));
      larger.set(this.bytes);
      this.bytes = larger;
      this.view = new DataView(larger.buffer);
    }
    return start;
  }
}
