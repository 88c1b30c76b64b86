import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CameraRow } from '../src/nav/speed/cameras/camerasFile';
import { type NewRegion, publishRegion } from './release';

// The real ones take a second for each release.
vi.mock('./style/writeCommonFiles', () => ({
  writeCommonFiles(folder: string, regions: { id: string }[]) {
    mkdirSync(join(folder, 'glyphs', 'bold'), { recursive: true });
    writeFileSync(join(folder, 'glyphs', 'bold', '0-255.pbf'), 'letters');
    writeFileSync(join(folder, 'style.json'), regions.map(({ id }) => id).join());
  },
}));

let out: string;
beforeEach(() => {
  out = mkdtempSync(join(tmpdir(), 'release-'));
});
afterEach(() => rmSync(out, { recursive: true }));

function region(id: string, west: number, change: Partial<NewRegion> = {}): NewRegion {
  return {
    id,
    name: { uk: id, en: id },
    bounds: [west, 46, west + 1, 47],
    outline: [],
    osmDate: '2024-05-31',
    cameras: [[46.5, west + 0.5, -1, 50, 1]],
    write(files) {
      for (const [kind, file] of Object.entries(files)) writeFileSync(file, `${kind} of ${id}`);
    },
    ...change,
  };
}

/** Reads a release as the app does: from latest.json to the catalog, and every file with its size and MD5. */
function download() {
  const { osm_date: date } = JSON.parse(readFileSync(join(out, 'latest.json'), 'utf8'));
  const catalog = JSON.parse(readFileSync(join(out, date, 'index.json'), 'utf8'));
  const read = ({ asset, size, md5 }: { asset: string; size: number; md5: string }) => {
    const bytes = readFileSync(join(out, date, asset));
    expect([bytes.length, createHash('md5').update(bytes).digest('hex')]).toEqual([size, md5]);
    return bytes.toString();
  };
  return {
    date,
    format: catalog.format,
    regions: Object.fromEntries(
      catalog.regions.map((r: Parameters<typeof read>[0] & Record<string, Parameters<typeof read>[0]>) => [
        r.region,
        [r, r.graph, r.search].map(read),
      ]),
    ),
    common: Object.fromEntries(
      catalog.common.map((file: Parameters<typeof read>[0] & { path: string }) => [file.path, read(file)]),
    ),
  };
}

it('describes every file of a region and those that all regions share', () => {
  publishRegion(out, region('odesa', 30));
  const release = download();
  expect(release).toMatchObject({ date: '2024-05-31', format: 2 });
  expect(release.regions).toEqual({ odesa: ['tiles of odesa', 'graph of odesa', 'search of odesa'] });
  expect(release.common).toEqual({
    'cameras.json': JSON.stringify({ format: 1, cameras: [[46.5, 30.5, -1, 50, 1]] }),
    'glyphs/bold/0-255.pbf': 'letters',
    'style.json': 'odesa',
  });
});

it('takes the other regions over into the next release', () => {
  publishRegion(out, region('odesa', 30));
  publishRegion(out, region('lviv', 24, { osmDate: '2024-06-30' }));
  publishRegion(out, region('odesa', 30, { cameras: [[46.1, 30.1, 90, 0, 2]] }));
  const release = download();
  expect(release.date).toBe('2024-06-30');
  expect(Object.keys(release.regions)).toEqual(['odesa', 'lviv']);
  expect(release.common['style.json']).toBe('odesa,lviv');
  expect(JSON.parse(release.common['cameras.json']).cameras.sort()).toEqual([
    [46.1, 30.1, 90, 0, 2],
    [46.5, 24.5, -1, 50, 1],
  ]);
});

it('keeps the cameras of neighbours, also in the box round a region, and lists those that they share once', () => {
  const [inCity, atBorder, gone] = [30.4, 30.5, 30.6].map((lon): CameraRow => [46.5, lon, -1, 50, 1]);
  publishRegion(out, region('city', 30, { cameras: [inCity, atBorder] }));
  // Releases once had a common list only.
  rmSync(join(out, '2024-05-31', 'cameras.json'));
  publishRegion(out, region('around', 30, { cameras: [gone] }));
  publishRegion(out, region('around', 30, { cameras: [atBorder] }));
  expect(JSON.parse(download().common['cameras.json']).cameras).toEqual([atBorder, inCity]);
});

it('leaves the last release as it was when a region fails', () => {
  publishRegion(out, region('odesa', 30));
  const before = download();
  const fail = () => {
    throw new Error('no roads');
  };
  expect(() => publishRegion(out, region('odesa', 30, { write: fail }))).toThrow('no roads');
  expect(download()).toEqual(before);
  expect(readdirSync(out).sort()).toEqual(['2024-05-31', 'latest.json']);
  expect(existsSync(join(out, '.building-odesa'))).toBe(false);
});
