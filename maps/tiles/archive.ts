import { gzipSync } from 'node:zlib';
import { PbfWriter } from 'pbf';
import { zxyToTileId } from 'pmtiles';
import type { Box } from '../osm/extract';

export interface Tile {
  z: number;
  x: number;
  y: number;
  /** A Mapbox vector tile. */
  data: Uint8Array;
}

export interface ArchiveInfo {
  box: Box;
  minZoom: number;
  maxZoom: number;
  /** TileJSON members that describe the tiles, such as `name` and `vector_layers`. */
  metadata: object;
}

/** Tiles `id` to `id + run − 1` all have the content at `offset`. */
interface Entry {
  id: number;
  run: number;
  offset: number;
  length: number;
}

export const HEADER_BYTES = 127;
// A reader fetches this much first and expects the header and the root directory in it.
const FIRST_READ_BYTES = 16384;
const ENTRIES_PER_LEAF = 4096;
const GZIP = 2;
const VECTOR_TILES = 1;

/** A PMTiles archive (version 3). Its content lies in the order of the tiles' ids, equal tiles once. */
export function packArchive(tiles: Iterable<Tile>, info: ArchiveInfo): Buffer {
  const ordered = [...tiles]
    .map(({ z, x, y, data }) => ({ id: zxyToTileId(z, x, y), data }))
    .sort((a, b) => a.id - b.id);

  const entries: Entry[] = [];
  const contents: Buffer[] = [];
  const places = new Map<string, { offset: number; length: number }>();
  let contentBytes = 0;
  for (const { id, data } of ordered) {
    const key = Buffer.from(data).toString('latin1');
    let place = places.get(key);
    if (!place) {
      const packed = gzip(data);
      place = { offset: contentBytes, length: packed.length };
      places.set(key, place);
      contents.push(packed);
      contentBytes += packed.length;
    }
    const last = entries.at(-1);
    if (last && last.id + last.run === id && last.offset === place.offset) last.run++;
    else entries.push({ id, run: 1, ...place });
  }

  const { root, leaves } = packDirectories(entries);
  const metadata = gzip(Buffer.from(JSON.stringify(info.metadata)));
  const header = packHeader({
    root: root.length,
    metadata: metadata.length,
    leaves: leaves.length,
    content: contentBytes,
    tiles: ordered.length,
    entries: entries.length,
    contents: contents.length,
    info,
  });
  return Buffer.concat([header, root, metadata, leaves, ...contents]);
}

function packDirectories(entries: Entry[]): { root: Buffer; leaves: Buffer } {
  const whole = packDirectory(entries);
  if (HEADER_BYTES + whole.length <= FIRST_READ_BYTES) return { root: whole, leaves: Buffer.alloc(0) };
  const leaves: Buffer[] = [];
  const toLeaves: Entry[] = [];
  let offset = 0;
  for (let at = 0; at < entries.length; at += ENTRIES_PER_LEAF) {
    const leaf = packDirectory(entries.slice(at, at + ENTRIES_PER_LEAF));
    // A run of 0 marks an entry that leads to a directory instead of a tile.
    toLeaves.push({ id: entries[at].id, run: 0, offset, length: leaf.length });
    leaves.push(leaf);
    offset += leaf.length;
  }
  return { root: packDirectory(toLeaves), leaves: Buffer.concat(leaves) };
}

function packDirectory(entries: Entry[]): Buffer {
  const pbf = new PbfWriter();
  pbf.writeVarint(entries.length);
  entries.forEach(({ id }, i) => {
    pbf.writeVarint(id - (entries[i - 1]?.id ?? 0));
  });
  for (const { run } of entries) pbf.writeVarint(run);
  for (const { length } of entries) pbf.writeVarint(length);
  entries.forEach(({ offset }, i) => {
    const previous = entries[i - 1];
    // 0 stands for "right behind the one before".
    pbf.writeVarint(previous && previous.offset + previous.length === offset ? 0 : offset + 1);
  });
  return gzip(pbf.finish());
}

interface Sizes {
  root: number;
  metadata: number;
  leaves: number;
  content: number;
  tiles: number;
  entries: number;
  contents: number;
  info: ArchiveInfo;
}

function packHeader({ info, ...sizes }: Sizes): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.write('PMTiles', 0, 'latin1');
  header.writeUInt8(3, 7);
  let section = HEADER_BYTES;
  [sizes.root, sizes.metadata, sizes.leaves, sizes.content].forEach((length, i) => {
    header.writeBigUInt64LE(BigInt(section), 8 + 16 * i);
    header.writeBigUInt64LE(BigInt(length), 16 + 16 * i);
    section += length;
  });
  [sizes.tiles, sizes.entries, sizes.contents].forEach((count, i) => {
    header.writeBigUInt64LE(BigInt(count), 72 + 8 * i);
  });
  const clustered = 1;
  header.set([clustered, GZIP, GZIP, VECTOR_TILES, info.minZoom, info.maxZoom], 96);
  const [west, south, east, north] = info.box;
  [west, south, east, north].forEach((degrees, i) => {
    header.writeInt32LE(Math.round(degrees * 1e7), 102 + 4 * i);
  });
  header.writeUInt8(info.maxZoom, 118);
  header.writeInt32LE(Math.round(((west + east) / 2) * 1e7), 119);
  header.writeInt32LE(Math.round(((south + north) / 2) * 1e7), 123);
  return header;
}

function gzip(data: Uint8Array): Buffer {
  return gzipSync(data, { level: 9 });
}
