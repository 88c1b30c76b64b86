import { type Call, readBlocks } from './syncFiles';

/** Synchronous reads at any place of a file, by plain path. */
export interface GraphBytesReader {
  /** Throws when the file is missing. */
  open(path: string): number;
  /** Bytes. */
  size(handle: number): number;
  /** Shorter only at the end of the file. */
  read(handle: number, offset: number, length: number): ArrayBuffer;
  close(handle: number): void;
}

export function graphReader(call: Call): GraphBytesReader {
  const sizes = new Map<number, number>();
  return {
    open(path) {
      const { handle, size } = call('openRead', path);
      sizes.set(handle, size);
      return handle;
    },
    size(handle) {
      const size = sizes.get(handle);
      if (size === undefined) throw new Error(`no open file ${handle}`);
      return size;
    },
    read(handle, offset, length) {
      const bytes = readBlocks(call, handle, offset, length);
      return bytes.byteLength === bytes.buffer.byteLength
        ? (bytes.buffer as ArrayBuffer)
        : bytes.slice().buffer;
    },
    close(handle) {
      sizes.delete(handle);
      call('close', handle);
    },
  };
}
