import { nextTurn } from '../platform/clock';
import type { FileReader, FileWriter } from '../platform/files';

/** Takes a phone a few milliseconds to work on. */
const BLOCK_BYTES = 256 * 1024;

/**
 * A stretch of a file in blocks. The page doesn't wait for the disk, and whatever is done with a block has a turn of its
 * own, so that guidance and voice go on however long the file is. The file is open only while blocks are taken.
 */
export async function* fileBlocks(
  open: () => FileReader,
  from = 0,
  length = Number.POSITIVE_INFINITY,
): AsyncGenerator<Uint8Array> {
  const file = open();
  const read = async (at: number) => {
    const wanted = Math.min(BLOCK_BYTES, from + length - at);
    return file.readSoon ? await file.readSoon(at, wanted) : file.read(at, wanted);
  };
  try {
    let next = read(from);
    for (let at = from; at < from + length; ) {
      const block = await next;
      if (block.length === 0) return;
      at += block.length;
      // The disk works while the block is worked on.
      next = read(at);
      next.catch(() => {});
      await turn();
      yield block;
      await turn();
    }
  } finally {
    file.close();
  }
}

/** Writes a block in the same way. */
export async function writeBlock(file: Pick<FileWriter, 'write' | 'writeSoon'>, block: Uint8Array) {
  if (file.writeSoon) await file.writeSoon(block);
  else file.write(block);
}

function turn(): Promise<void> {
  return new Promise(resolve => nextTurn(resolve));
}
