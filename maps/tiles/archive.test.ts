import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PMTiles } from 'pmtiles';
import { expect, test } from 'vitest';
import type { Box } from '../osm/extract';
import { packArchive, type Tile } from './archive';
import { checkArchive } from './checkArchive';

function open(archive: Buffer): PMTiles {
  return new PMTiles({
    getKey: () => 'test',
    getBytes: async (offset, length) => ({
      data: new Uint8Array(archive.subarray(offset, offset + length)).buffer,
    }),
  });
}

test('the archive library finds every tile, in one directory or in many', async () => {
  for (const side of [4, 128]) {
    const tiles: Tile[] = [];
    for (let x = 0; x < side; x++) {
      for (let y = 0; y < side; y++) {
        const data = new TextEncoder().encode(`land ${(x * 7919 + y * 104729) % 997}`);
        tiles.push({ z: 10, x, y, data });
      }
    }
    const contents = new Set(tiles.map(({ data }) => String(data))).size;
    const archive = open(
      packArchive(tiles, { box: [30, 46, 31.5, 47], minZoom: 3, maxZoom: 10, metadata: { name: 'Одеса' } }),
    );

    expect(await archive.getMetadata()).toEqual({ name: 'Одеса' });
    const header = await archive.getHeader();
    expect([header.minLon, header.minLat, header.maxLon, header.maxLat]).toEqual([30, 46, 31.5, 47]);
    expect([header.minZoom, header.maxZoom, header.clustered]).toEqual([3, 10, true]);
    expect([header.numAddressedTiles, header.numTileContents]).toEqual([side * side, contents]);
    expect(header.leafDirectoryLength! > 0).toBe(side > 4);
    for (const { z, x, y, data } of tiles.filter((_, i) => i % 997 === 0)) {
      expect(new Uint8Array((await archive.getZxy(z, x, y))!.data)).toEqual(data);
    }
    expect(await archive.getZxy(10, side, 0)).toBeUndefined();
  }
});

test('a file is only taken for the map when it is one', () => {
  const box: Box = [30, 46, 31, 47];
  const tile = { z: 0, x: 0, y: 0, data: new Uint8Array(99) };
  const archive = packArchive([tile], { box, minZoom: 0, maxZoom: 14, metadata: {} });
  const pictures = Buffer.from(archive);
  pictures[99] = 2;
  const folder = mkdtempSync(join(tmpdir(), 'archive-'));
  const check = (content: Buffer | string, region = box) => {
    const file = join(folder, 'map.pmtiles');
    writeFileSync(file, content);
    return () => checkArchive(file, region);
  };
  try {
    expect(check(archive)).not.toThrow();
    expect(check('# Map regions\n'.repeat(20))).toThrow('map.pmtiles is no PMTiles archive');
    expect(check('')).toThrow('is no PMTiles archive');
    expect(check(archive.subarray(0, -1))).toThrow('is cut off');
    expect(check(pictures)).toThrow('holds no vector tiles');
    expect(check(archive, [24, 49, 25, 50])).toThrow(
      'shows another area: 30,46,31,47 instead of 24,49,25,50',
    );
  } finally {
    rmSync(folder, { recursive: true });
  }
});
