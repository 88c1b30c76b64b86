import { useSyncExternalStore } from 'react';
import type { LatLon } from '../nav/geo/frame';
import { haversineM } from '../nav/geo/geodesy';
import { lastingId, type Place, pointText } from '../nav/search/place';
import { Emitter, type Unsubscribe } from '../platform/emitter';
import { forgiving, type KvStore, kvStore } from '../platform/kvStore';
import { type Fields, getRecords, isNumber, isText, orNull } from '../platform/records';

type PlainPlace = Omit<Place, 'entrances'>;

export type SavedKind = 'home' | 'work' | 'favorite';

export interface SavedPlace extends PlainPlace {
  kind: SavedKind;
  /** UTC milliseconds. */
  savedAt: number;
}

export interface RecentPlace extends PlainPlace {
  /** UTC milliseconds. */
  usedAt: number;
}

export interface PlacesSnapshot {
  /** Home, work, then the others by title. */
  saved: readonly SavedPlace[];
  /** The newest first. */
  recent: readonly RecentPlace[];
}

export type Bounds = readonly [west: number, south: number, east: number, north: number];

const MAX_RECENT = 10;
/** Two places closer than this are the same. */
const SAME_PLACE_M = 30;
const KIND_ORDER: Record<SavedKind, number> = { home: 0, work: 1, favorite: 2 };
const KEYS = { saved: 'places.saved', recent: 'places.recent' } as const;

const PLACE: Fields<PlainPlace> = {
  id: isText,
  title: [isText, ''],
  detail: [orNull(isText), null],
  lat: isNumber,
  lon: isNumber,
};
const SAVED: Fields<SavedPlace> = {
  ...PLACE,
  kind: [kind => Object.hasOwn(KIND_ORDER, kind as SavedKind), 'favorite'],
  savedAt: [isNumber, 0],
};
const RECENT: Fields<RecentPlace> = { ...PLACE, usedAt: [isNumber, 0] };

const { compare } = new Intl.Collator();

/**
 * The driver's own places, kept in the key-value store. What can't be kept there isn't changed either, and the call
 * throws the store's error.
 */
export class PlacesStore {
  private readonly changed = new Emitter();
  private snapshot: PlacesSnapshot;

  constructor(
    private readonly store: KvStore,
    private readonly now: () => number = Date.now,
  ) {
    this.snapshot = {
      saved: (getRecords(store, KEYS.saved, SAVED) ?? []).map(titled),
      recent: (getRecords(store, KEYS.recent, RECENT) ?? []).map(titled),
    };
  }

  readonly getSnapshot = (): PlacesSnapshot => this.snapshot;

  readonly subscribe = (listener: () => void): Unsubscribe => this.changed.on(listener);

  /** A full disk costs the place its life after a restart, and nobody the way there. */
  addRecent(place: Place): void {
    const entry = { ...plain(place), usedAt: this.now() };
    const others = this.snapshot.recent.filter(other => !isSame(other, entry));
    const recent = [entry, ...others].slice(0, MAX_RECENT);
    forgiving(this.store).setJson(KEYS.recent, recent);
    this.show({ recent });
  }

  removeRecent(id: string): void {
    this.change({ recent: this.snapshot.recent.filter(other => other.id !== id) });
  }

  readonly clearRecent = (): void => this.change({ recent: [] });

  /** There is one home and one work; a place is saved once. */
  save(place: Place, kind: SavedKind): void {
    const entry = { ...plain(place), kind, savedAt: this.now() };
    const others = this.snapshot.saved.filter(
      other => !isSame(other, entry) && (kind === 'favorite' || other.kind !== kind),
    );
    this.restoreSaved([...others, entry]);
  }

  savedAt(place: Place): SavedPlace | null {
    const wanted = plain(place);
    return this.snapshot.saved.find(other => isSame(other, wanted)) ?? null;
  }

  unsave(place: Place): void {
    const unwanted = plain(place);
    this.change({ saved: this.snapshot.saved.filter(other => !isSame(other, unwanted)) });
  }

  /** Undoes `save` and `unsave` with the list from before. */
  restoreSaved(list: readonly SavedPlace[]): void {
    const saved = list.toSorted(
      (a, b) => KIND_ORDER[a.kind] - KIND_ORDER[b.kind] || compare(a.title, b.title),
    );
    this.change({ saved });
  }

  private change(change: Partial<PlacesSnapshot>): void {
    if (change.saved) this.store.setJson(KEYS.saved, change.saved);
    if (change.recent) this.store.setJson(KEYS.recent, change.recent);
    this.show(change);
  }

  private show(change: Partial<PlacesSnapshot>): void {
    this.snapshot = { ...this.snapshot, ...change };
    this.changed.emit();
  }
}

/** A place that lost its name can still be told by where it lies. */
function titled<Kept extends PlainPlace>(place: Kept): Kept {
  return place.title ? place : { ...place, title: pointText(place, ', ') };
}

/** What is kept of a place. A stop found along a route bears a bare key of its search file. */
function plain({ id, title, detail, lat, lon }: Place): PlainPlace {
  const isBareKey = id.startsWith('place:') && !id.includes('@');
  return { id: isBareKey ? lastingId(id, { lat, lon }) : id, title, detail, lat, lon };
}

function isSame(a: PlainPlace, b: PlainPlace): boolean {
  return a.id === b.id || haversineM(a, b) < SAME_PLACE_M;
}

export const places = new PlacesStore(kvStore);

export function usePlaces(): PlacesSnapshot {
  return useSyncExternalStore(places.subscribe, places.getSnapshot, places.getSnapshot);
}

/** Edges included; nothing lies in a region that is not there. */
export function inBounds(bounds: Bounds | null | undefined, { lat, lon }: LatLon): boolean {
  if (!bounds) return false;
  const [west, south, east, north] = bounds;
  return lon >= west && lon <= east && lat >= south && lat <= north;
}
