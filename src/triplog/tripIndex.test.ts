/*
 * Checks how the stored list of trips and the folder's files are brought together, how deletions
 * outlast a restart, and which trips must go when the storage limit is passed. The index works on
 * a map as its store and an array of names as its folder, both of which outlive a restart within a
 * test. Saving and most deletions happen in later turns, hence the waiting for their results.
 */
import { expect, test, vi } from 'vitest';
import type { KvStore } from '../platform/kvStore';
import { TripIndex, type TripSummary, tripsOverLimit } from './tripIndex';

const trip = (id: string, startUtcMs: number, bytes = 0): TripSummary => ({
  id,
  fileName: `${id}.ulg`,
  startUtcMs,
  startReason: 'engine',
  bytes,
  distanceM: 1234,
  complete: true,
});

function createIndex(stored: unknown, names: string[]) {
  const entries = new Map<string, unknown>([['trips.index', stored]]);
  const store: KvStore = {
    getJson: <T>(key: string) => (entries.get(key) ?? null) as T | null,
    setJson: (key, value) => void entries.set(key, value),
  };
  const folder = { names, isBroken: false };
  const list = () => {
    if (folder.isBroken) throw new Error('no such folder');
    return folder.names.map(name => ({ name, uri: `file:///${name}`, size: 10 }));
  };
  const remove = (name: string) => {
    if (name === 'held.ulg') throw new Error('it is open elsewhere');
    folder.names = folder.names.filter(other => other !== name);
  };
  let starts = 0;
  /** The index of an app that has ended removes nothing more. */
  const start = () => {
    // Each start takes the next number, so after a restart the older index's pending turns find
    // `own` outdated and delete nothing.
    const own = ++starts;
    return new TripIndex({ list, remove: name => own === starts && remove(name) }, store);
  };
  const index = start();
  const ids = () => index.trips.map(({ id }) => id).join(' ');
  return { index, folder, ids, restart: start, stored: () => entries.get('trips.index') as TripSummary[] };
}

test('follows the folder: what is gone drops out, what is new is read from its name', async () => {
  const names = ['b.ulg', 'drive.ulg', '20250314-071502_k7m2qp_manual.ulg'];
  // 'a' has no file and drops out; 'b' keeps its stored start, but its bytes go from 0 to the 10
  // the folder reports.
  const { index, stored } = createIndex([trip('a', 1e12), trip('b', 2e12)], names);
  index.reconcile();
  const found = { bytes: 10, distanceM: 0, complete: false };
  const startUtcMs = Date.UTC(2025, 2, 14, 7, 15, 2);
  expect(index.trips).toEqual([
    { ...trip('b', 2e12), bytes: 10 },
    { id: 'k7m2qp', fileName: names[2], startUtcMs, startReason: 'manual', ...found },
    { id: 'drive.ulg', fileName: 'drive.ulg', startUtcMs: 0, startReason: 'engine', ...found },
  ]);
  await vi.waitFor(() => expect(stored()).toEqual(index.trips));
});

test.each([[true], [{ a: 1 }], [[null, trip('a', 1), 'b']]])(
  'lists all files beside the damaged list %j',
  stored => {
    const { index } = createIndex(stored, ['a.ulg', 'b.ulg']);
    index.reconcile();
    expect(index.trips.map(({ fileName }) => fileName).sort()).toEqual(['a.ulg', 'b.ulg']);
  },
);

test('a folder that cannot be listed costs no summary', async () => {
  const { index, folder, ids, stored } = createIndex([trip('b', 2), trip('a', 1)], ['a.ulg', 'b.ulg']);
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder.isBroken = true;
  index.reconcile();
  expect([ids(), index.isRead]).toEqual(['', false]);
  // While the folder is broken, an edit still changes the stored list and then tries to list
  // again, which fails; the trips stay hidden but are not lost.
  index.add(trip('c', 3));
  index.remove([]);
  expect(ids()).toBe('');
  await vi.waitFor(() => expect(stored()).toHaveLength(3));
  expect(warning).toHaveBeenCalled();
  warning.mockRestore();

  folder.isBroken = false;
  folder.names = ['a.ulg', 'b.ulg', 'c.ulg'];
  // This edit finds `isRead` false and reconciles by itself, now with success, so no explicit call
  // is needed.
  index.complete('c', { durationS: 5 });
  expect(ids()).toBe('c b a');
  expect(index.trips[0]).toMatchObject({ durationS: 5, distanceM: 1234 });
});

test('deleted trips are gone from the list at once, and their files soon, also when the app ends meanwhile', async () => {
  const stored = ['a', 'held', 'b', 'kept'].map(id => trip(id, 1));
  const { index, folder, ids, restart } = createIndex(
    stored,
    stored.map(({ fileName }) => fileName),
  );
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
  index.reconcile();
  index.remove(index.trips.slice(0, 3));
  index.reconcile();
  // The first file goes within `remove` itself, 4 - 1 = 3; the other two wait for later turns, and
  // `reconcile` must not list them again meanwhile.
  expect([ids(), folder.names.length]).toEqual(['kept', 3]);

  const next = restart();
  next.reconcile();
  // The stored list of leaving files was written before the first deletion, so it hides all three,
  // although only two are still there.
  expect(next.trips).toHaveLength(1);
  await vi.waitUntil(() => folder.names.length === 2);
  next.reconcile();
  // The file that could not be deleted comes back, known only by its name: its start is 0 and it
  // sorts last.
  expect(next.trips.map(({ fileName }) => fileName)).toEqual(['kept.ulg', 'held.ulg']);
  warning.mockRestore();
});

const MB = 1e6;
const TRIPS = [trip('new', 3, 500 * MB), trip('mid', 2, 300 * MB), trip('old', 1, 400 * MB)];
// The three trips take 1200 MB. Under a limit of 1000, dropping 'old' leaves 800; with 'old'
// protected, dropping 'mid' leaves 900. Under 100, the current trip's 500 MB stay over the limit.
test.each([
  ['the oldest goes', 1000 * MB, 'new', [], 'old'],
  ['a protected one stays', 1000 * MB, 'new', ['old.ulg'], 'mid'],
  ['exactly full is not over', 1200 * MB, null, [], ''],
  ['the trip being recorded stays, however large', 100 * MB, 'new', [], 'old mid'],
])('over the limit: %s', (_, limitBytes, currentId, protectedFiles, doomed) => {
  expect(tripsOverLimit(TRIPS, currentId, limitBytes, new Set(protectedFiles)).join(' ')).toBe(doomed);
});
