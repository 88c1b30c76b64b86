/*
 * Exercises the trip folder against an in-memory file system: naming, listing, deleting and
 * packing into a ZIP. Trips are written with their own name as content, so sizes and archive
 * contents can be read off the names. Where a failure or an odd size is needed, a test hands
 * `createTripFiles` a copy of the platform functions with a few replaced.
 */
import { beforeEach, expect, test } from 'vitest';
import * as files from '../platform/files';
import { fake } from '../platform/files.memory';
import { createTripFiles, tripFileName, tripId } from './tripFiles';

beforeEach(() => fake.reset());

const modified = new Date(2025, 2, 14);

function createTrips(...names: string[]) {
  const trips = createTripFiles();
  for (const name of names) {
    const file = trips.create(name);
    file.write(new TextEncoder().encode(name));
    file.close();
  }
  return trips;
}

test('names tell when, which and why', () => {
  const startMs = Date.UTC(2025, 2, 14, 7, 15, 2, 999);
  // The 999 ms are cut off, not rounded up, so the stamp still ends in 02.
  expect(tripFileName(startMs, 'k7m2qp', true)).toBe('20250314-071502_k7m2qp_manual.ulg');
  expect(tripFileName(startMs, 'k7m2qp', false)).toBe('20250314-071502_k7m2qp.ulg');
  // The alphabet has 32 characters: 0.999 × 32 = 31.97, floored to 31, is the last of them, '9'.
  expect(tripId(() => 0.999)).toBe('999999');
  expect(tripId()).toMatch(/^[a-km-np-z2-9]{6}$/);
});

test('keeps trip files in one folder', () => {
  // The second 'a.ulg' is appended to the first, which makes 5 + 5 = 10 bytes.
  const trips = createTrips('a.ulg', 'b.ulg', 'a.ulg', 'notes.txt', 'two words.ulg');
  trips.remove('b.ulg');
  trips.remove('b.ulg');
  expect(trips.list()).toEqual([
    { name: 'a.ulg', uri: trips.uri('a.ulg'), size: 10 },
    { name: 'two words.ulg', uri: trips.uri('two words.ulg'), size: 13 },
  ]);
});

test('packs what there is, and keeps one archive', async () => {
  const trips = createTrips('a.ulg', 'b.ulg');
  const first = await trips.archive('first.zip', [{ name: 'gone.ulg', modified }]);
  // An entry without a file is skipped, and 22 bytes are the end record of an empty ZIP.
  expect(files.sizeOf(first)).toBe(22);
  // The call runs up to its first `await` before it returns, so 'b.ulg' still counts in the size
  // check but is gone when its turn comes.
  const packing = trips.archive('second.zip', [
    { name: 'a.ulg', modified },
    { name: 'b.ulg', modified },
  ]);
  // While it is packed the app goes on, and a trip may be deleted.
  trips.remove('b.ulg');
  const second = await packing;
  expect(files.list('file:///cache/trip-archives').map(({ uri }) => uri)).toEqual([second]);
  const text = files.readText(second);
  expect([text.includes('a.ulg'), text.includes('b.ulg')]).toEqual([true, false]);
});

test('an archive that fails with its first byte keeps no file open', async () => {
  createTrips('a.ulg');
  let open = 0;
  const trips = createTripFiles({
    ...files,
    openRead(uri) {
      const file = files.openRead(uri);
      open++;
      return { ...file, close: () => open-- };
    },
    openWrite(uri) {
      const write = () => {
        throw new Error('the disk is gone');
      };
      return { ...files.openWrite(uri), write };
    },
  });
  await expect(trips.archive('a.zip', [{ name: 'a.ulg', modified }])).rejects.toThrow('the disk is gone');
  expect(open).toBe(0);
});

test('an archive that does not fit is not begun; one that fails leaves nothing', async () => {
  const trips = createTrips('a.ulg');
  fake.setFreeBytes(50);
  await expect(trips.archive('a.zip', [{ name: 'a.ulg', modified }])).rejects.toThrow(
    'not enough free space',
  );
  expect(files.list('file:///cache/trip-archives')).toEqual([]);

  const huge = createTripFiles({
    ...files,
    list: folder => files.list(folder).map(file => ({ ...file, size: 2 ** 32 })),
    freeBytes: () => Infinity,
  });
  await expect(huge.archive('a.zip', [{ name: 'a.ulg', modified }])).rejects.toThrow('larger than 4 GB');
  expect(files.list('file:///cache/trip-archives')).toEqual([]);

  // The room check is lifted, yet the fake still has only 50 bytes, so the write itself fails and
  // the half-made file must go.
  const failing = createTripFiles({ ...files, freeBytes: () => Infinity });
  await expect(failing.archive('a.zip', [{ name: 'a.ulg', modified }])).rejects.toMatchObject({
    kind: 'space',
  });
  expect(files.list('file:///cache/trip-archives')).toEqual([]);
});
