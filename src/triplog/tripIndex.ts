import { nextTurn } from '../platform/clock';
import type { KvStore } from '../platform/kvStore';
import { type Fields, getRecords, isFlag, isListOf, isNumber, isText, optional } from '../platform/records';
import type { EndReason, StartReason } from './tripDetector';
import type { ListedFile, TripFiles } from './tripFiles';

/** What is known of a trip file without reading it. */
export interface TripSummary {
  id: string;
  fileName: string;
  startUtcMs: number;
  startReason: StartReason;
  bytes: number;
  distanceM: number;
  adapterName?: string;
  /** False for good when the app ended while the trip was recorded. */
  complete: boolean;
  endUtcMs?: number;
  durationS?: number;
  endReason?: EndReason;
}

export const INDEX_KEY = 'trips.index';
const LEAVING_KEY = 'trips.leaving';
const isFileNames = isListOf(isText);

/** Of a trip that lacks the first three its file's name tells as much. */
const FIELDS: Fields<TripSummary> = {
  id: isText,
  fileName: isText,
  startUtcMs: isNumber,
  startReason: [isText, 'engine'],
  bytes: [isNumber, 0],
  distanceM: [isNumber, 0],
  adapterName: optional(isText),
  complete: [isFlag, false],
  endUtcMs: optional(isNumber),
  durationS: optional(isNumber),
  endReason: optional(isText),
};

/** The list of all trip files, newest first. The folder decides what exists, the stored list what is known of it. */
export class TripIndex {
  /** False until `reconcile` and while the folder cannot be listed; the stored list then waits for better times. */
  isRead = false;
  private known: readonly TripSummary[];
  /** Files of deleted trips that are still there. Should the app end, the next start goes on with them. */
  private readonly leaving: Set<string>;
  private isSaving = false;

  constructor(
    private readonly files: Pick<TripFiles, 'list' | 'remove'>,
    private readonly store: KvStore,
  ) {
    this.known = getRecords(store, INDEX_KEY, FIELDS) ?? [];
    const leaving = store.getJson<string[]>(LEAVING_KEY);
    this.leaving = new Set(isFileNames(leaving) ? leaving : []);
    if (this.leaving.size > 0) nextTurn(() => this.removeNext());
  }

  get trips(): readonly TripSummary[] {
    return this.isRead ? this.known : [];
  }

  /** Drops the trips whose files are gone and takes in files that nobody knows. */
  reconcile(): void {
    let listed: ListedFile[];
    try {
      listed = this.files.list();
    } catch (error) {
      console.warn('the trip folder cannot be listed', error);
      this.isRead = false;
      return;
    }
    this.isRead = true;
    this.save(
      reconciled(
        this.known,
        listed.filter(({ name }) => !this.leaving.has(name)),
      ),
    );
  }

  add(trip: TripSummary): void {
    this.edit(known => [trip, ...known]);
  }

  complete(id: string, end: Partial<TripSummary>): void {
    this.edit(known => known.map(trip => (trip.id === id ? { ...trip, ...end, complete: true } : trip)));
  }

  measured(id: string, distanceM: number): void {
    this.edit(known => known.map(trip => (trip.id === id ? { ...trip, distanceM } : trip)));
  }

  /** Deletes trips and their files, one file a turn: hundreds would hold up the page for seconds. */
  remove(trips: readonly TripSummary[]): void {
    if (trips.length === 0) return;
    const isRemoving = this.leaving.size > 0;
    for (const { fileName } of trips) this.leaving.add(fileName);
    this.saveLeaving();
    this.edit(known => known.filter(trip => !trips.includes(trip)));
    if (!isRemoving) this.removeNext();
  }

  private removeNext(): void {
    const [fileName] = this.leaving;
    try {
      this.files.remove(fileName);
    } catch (error) {
      console.warn(`${fileName} stays and will be listed again`, error);
    }
    this.leaving.delete(fileName);
    if (this.leaving.size > 0) nextTurn(() => this.removeNext());
    else this.saveLeaving();
  }

  private saveLeaving(): void {
    this.store.setJson(LEAVING_KEY, [...this.leaving]);
  }

  private edit(change: (known: readonly TripSummary[]) => TripSummary[]): void {
    this.save(change(this.known));
    if (!this.isRead) this.reconcile();
  }

  /** In a turn of its own, since a long list takes a while. Should the app end before, the files tell nearly as much. */
  private save(trips: TripSummary[]): void {
    this.known = trips;
    if (this.isSaving) return;
    this.isSaving = true;
    nextTurn(() => {
      this.isSaving = false;
      this.store.setJson(INDEX_KEY, this.known);
    });
  }
}

/** What all trip files take just now. The list learns the size of the trip being recorded only when it has ended. */
export function bytesUsed(
  trips: readonly Pick<TripSummary, 'id' | 'bytes'>[],
  current: Pick<TripSummary, 'id' | 'bytes'> | null,
): number {
  return trips.reduce((sum, trip) => sum + (trip.id === current?.id ? current.bytes : trip.bytes), 0);
}

/**
 * The oldest trips that must go for the rest to fit into the limit. The trip being recorded and the protected
 * files count, but stay.
 */
export function tripsOverLimit(
  trips: readonly TripSummary[],
  currentId: string | null,
  limitBytes: number,
  protectedFiles: ReadonlySet<string> = new Set(),
): string[] {
  let total = trips.reduce((sum, { bytes }) => sum + bytes, 0);
  const doomed: string[] = [];
  for (const { id, fileName, bytes } of trips.toSorted((a, b) => a.startUtcMs - b.startUtcMs)) {
    if (total <= limitBytes) break;
    if (id === currentId || protectedFiles.has(fileName)) continue;
    doomed.push(id);
    total -= bytes;
  }
  return doomed;
}

function reconciled(known: readonly TripSummary[], listed: readonly ListedFile[]): TripSummary[] {
  const sizes = new Map(listed.map(({ name, size }) => [name, size]));
  const names = new Set(known.map(({ fileName }) => fileName));
  return [
    ...known
      .filter(({ fileName }) => sizes.has(fileName))
      .map(trip => ({ ...trip, bytes: sizes.get(trip.fileName)! })),
    ...listed.filter(({ name }) => !names.has(name)).map(summaryOfFile),
  ].sort((a, b) => b.startUtcMs - a.startUtcMs);
}

/** All that a file's name tells. */
function summaryOfFile({ name, size }: ListedFile): TripSummary {
  const stamp = /^(\d{4})(\d\d)(\d\d)-(\d\d)(\d\d)(\d\d)_([a-z0-9]+)/.exec(name);
  const [year, month, day, hours, minutes, seconds] = stamp?.slice(1).map(Number) ?? [];
  return {
    id: stamp?.[7] ?? name,
    fileName: name,
    startUtcMs: stamp ? Date.UTC(year, month - 1, day, hours, minutes, seconds) : 0,
    startReason: name.includes('_manual') ? 'manual' : 'engine',
    bytes: size,
    distanceM: 0,
    complete: false,
  };
}
