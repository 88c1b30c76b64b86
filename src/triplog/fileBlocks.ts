import { nextTurn } from '../platform/clock';
import type { FileReader } from '../platform/files';

/** Takes a phone some milliseconds to read or to write. */
const BLOCK_BYTES = 256 * 1024;

/**
 * A stretch of a file in blocks. Reading a block and whatever is done with it each have a turn of their
 * own, so that guidance and voice go on however long the file is. The file is open only while blocks are taken.
 */
export async function* fileBlocks(
  open: () => FileReader,
  from = 0,
  length = Number.POSITIVE_INFINITY,
): AsyncGenerator<Uint8Array> {
  const file = open();
  try {
    for (let at = from; at < from + length; ) {
      const block = file.read(at, Math.min(BLOCK_BYTES, from + length - at));
      if (block.length === 0) return;
      at += block.length;
      await turn();
      yield block;
      await turn();
    }
  } finally {
    file.close();
  }
}

function turn(): Promise<void> {
  return new Promise(resolve => nextTurn(resolve));
}
