/** Random access to the bytes of one file. Whoever opened the source closes it. */
export interface ByteSource {
  /** Length of the file in bytes. */
  readonly size: number;
  /** Exactly `length` bytes from `offset`; throws when the file cannot deliver them all. */
  read(offset: number, length: number): Uint8Array;
  close(): void;
}

/** A file that is already in memory. */
export function memorySource(bytes: Uint8Array): ByteSource {
  return {
    size: bytes.length,
    read(offset, length) {
      const part = bytes.subarray(offset, offset + length);
      if (part.length < length) throw new Error(`short read at ${offset}: ${part.length} of ${length}`);
      return part;
    },
    close() {},
  };
}
