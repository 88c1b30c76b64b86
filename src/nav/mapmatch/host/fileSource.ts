import type { ByteSource } from '../graph/byteSource';

/** Synchronous reads at any place of a file, by plain path. */
export interface ByteReader {
  open(path: string): number;
  size(handle: number): number;
  /** Shorter than asked only at the end of the file. */
  read(handle: number, offset: number, length: number): ArrayBuffer;
  close(handle: number): void;
}

export function fileByteSource(reader: ByteReader, path: string): ByteSource {
  const handle = reader.open(path);
  return {
    size: reader.size(handle),
    read(offset, length) {
      const bytes = reader.read(handle, offset, length);
      if (bytes.byteLength < length) {
        throw new Error(`short read at ${offset}: ${bytes.byteLength} of ${length}`);
      }
      return new Uint8Array(bytes);
    },
    close: () => reader.close(handle),
  };
}
