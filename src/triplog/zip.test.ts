import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { crc32 as zlibCrc32 } from 'node:zlib';
import { expect, test } from 'vitest';
import { crc32, ZipWriter, zipSize } from './zip';

const FILES = [
  {
    name: 'drive.ulg',
    bytes: Buffer.from('drive '.repeat(1000)),
    modified: new Date(2025, 2, 14, 7, 15, 3),
  },
  { name: 'empty.ulg', bytes: Buffer.alloc(0), modified: new Date(1979, 5, 6) },
];

async function archiveOf(files: typeof FILES) {
  const blocks: Uint8Array[] = [];
  const zip = new ZipWriter({ write: bytes => void blocks.push(bytes), close() {} });
  for (const { name, bytes, modified } of files) {
    await zip.addFile(name, modified, [bytes.subarray(0, 7), bytes.subarray(7)]);
  }
  zip.finish();
  return Buffer.concat(blocks);
}

test('other programs unpack it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vurov-'));
  const file = join(folder, 'trips.zip');
  writeFileSync(file, await archiveOf(FILES));
  try {
    const unzip = (...args: string[]) => execFileSync('unzip', [...args, file], { encoding: 'utf8' });
    expect(unzip('-t')).toContain('No errors detected');
    expect(unzip('-p')).toBe(FILES[0].bytes.toString());
    const list = unzip('-Z', '-T');
    expect(list).toContain('20250314.071502 drive.ulg');
    expect(list).toContain('19800606.000000 empty.ulg');
  } finally {
    rmSync(folder, { recursive: true });
  }
});

test('its size is known before', async () => {
  const files = [...FILES, { ...FILES[0], name: 'поїздка.ulg' }];
  const sizes = files.map(({ name, bytes }) => ({ name, size: bytes.length }));
  expect(zipSize(sizes)).toBe((await archiveOf(files)).length);
  expect(zipSize([])).toBe(22);
});

test('holds no more files than its format can count', async () => {
  const zip = new ZipWriter({ write() {}, close() {} });
  for (let i = 0; i < 65_535; i++) await zip.addFile('a', new Date(), []);
  await expect(zip.addFile('a', new Date(), [])).rejects.toThrow('zip: more than 65535 entries');
});

test('the checksum goes on from block to block', () => {
  const bytes = Uint8Array.from({ length: 1000 }, (_, i) => (i * i) % 251);
  const whole = zlibCrc32(bytes);
  expect(crc32(bytes)).toBe(whole);
  for (const at of [1, 2, 3, 500, 999])
    expect(crc32(bytes.subarray(at), crc32(bytes.subarray(0, at)))).toBe(whole);
});
