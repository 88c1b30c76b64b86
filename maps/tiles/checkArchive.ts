import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { bytesToHeader, type Header, TileType } from 'pmtiles';
import type { Box } from '../osm/extract';
import { HEADER_BYTES } from './archive';

/** Throws unless a file is a whole archive of vector tiles that shows something of a region. */
export function checkArchive(file: string, [west, south, east, north]: Box): void {
  const { header, size } = readHeader(file);
  if (!header) throw new Error(`${file} is no PMTiles archive of version 3`);
  if (header.tileType !== TileType.Mvt) throw new Error(`${file} holds no vector tiles`);
  const needed = header.tileDataOffset + (header.tileDataLength ?? 0);
  if (size < needed) throw new Error(`${file} is cut off: it has ${size} bytes and needs ${needed}`);
  const { minLon, minLat, maxLon, maxLat } = header;
  if (minLon > east || maxLon < west || minLat > north || maxLat < south) {
    const [shown, wanted] = [
      [minLon, minLat, maxLon, maxLat],
      [west, south, east, north],
    ];
    throw new Error(`${file} shows another area: ${shown} instead of ${wanted}`);
  }
}

function readHeader(file: string): { header: Header | null; size: number } {
  const handle = openSync(file, 'r');
  try {
    const bytes = new Uint8Array(HEADER_BYTES);
    const isLong = readSync(handle, bytes, 0, HEADER_BYTES, 0) === HEADER_BYTES;
    const isArchive = isLong && Buffer.from(bytes.subarray(0, 8)).toString('latin1') === 'PMTiles\x03';
    return { header: isArchive ? bytesToHeader(bytes.buffer) : null, size: fstatSync(handle).size };
  } finally {
    closeSync(handle);
  }
}
