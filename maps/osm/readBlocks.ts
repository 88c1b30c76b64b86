import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { inflateSync } from 'node:zlib';
import { PbfReader } from 'pbf';

const LENGTH_BYTES = 4;
/** The format's own limit on the header of a block. */
const MAX_BLOCK_HEADER = 64 * 1024;

/**
 * Reads an `.osm.pbf` file block by block, so that only one is in memory at a time. A file is a run of blocks: the
 * length of a header, the header with type and size, the data.
 */
export function readBlocks(file: string, read: (type: string, data: Uint8Array) => void): void {
  const handle = openSync(file, 'r');
  try {
    const { size } = fstatSync(handle);
    if (size === 0) throw new Error(`${file} is empty`);
    let at = 0;
    const take = (length: number) => {
      if (at + length > size) throw new Error(`a block needs ${length} bytes, ${size - at} are left`);
      const bytes = Buffer.allocUnsafe(length);
      for (let have = 0; have < length; ) have += readSync(handle, bytes, have, length - have, at + have);
      at += length;
      return bytes;
    };
    while (at < size) {
      const blockAt = at;
      try {
        const headerLength = take(LENGTH_BYTES).readUInt32BE();
        if (headerLength > MAX_BLOCK_HEADER) throw new Error('no OpenStreetMap block begins here');
        const header = { type: '', size: 0 };
        new PbfReader(take(headerLength)).readFields((field, header, pbf) => {
          if (field === 1) header.type = pbf.readString();
          else if (field === 3) header.size = pbf.readVarint();
        }, header);
        read(header.type, unpack(take(header.size)));
      } catch (error) {
        throw new Error(`${file} is damaged at byte ${blockAt}: ${(error as Error).message}`);
      }
    }
  } finally {
    closeSync(handle);
  }
}

function unpack(blob: Uint8Array): Uint8Array {
  const pbf = new PbfReader(blob);
  for (let field = pbf.nextField(); field !== 0; field = pbf.nextField()) {
    if (field === 1) return pbf.readBytes();
    if (field === 3) return inflateSync(pbf.readBytes());
    pbf.skip(pbf.type);
  }
  throw new Error('its data is packed in a way that this tool cannot read');
}
