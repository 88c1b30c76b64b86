import { useRef, useSyncExternalStore } from 'react';
import { jsonRecord, observable, storedValue } from '../../platform/observable';
import type { LatestBuild } from './appBuild';
import { badges, type MapUpdate, type UpdateBadges, type UpdateFound } from './updateRules';

/** A native build on its way. */
export interface BuildDownload {
  build: number;
  phase: 'downloading' | 'ready' | 'failed';
  bytes: number;
  total: number;
  error?: string;
}

/** Everything about updates that screens show. */
export interface UpdateCenterState {
  found: UpdateFound;
  /** The server's newest build, whether it is newer than this one or not. */
  latest: LatestBuild | null;
  /** What the waiting script update says of itself. */
  jsMessage: string | null;
  checking: boolean;
  /** UTC ms. */
  lastCheck: number | null;
  /** The first thing that went wrong in the last check. */
  checkError: string | null;
  download: BuildDownload | null;
  unmetered: boolean;
}

const current = observable<UpdateCenterState>({
  found: { native: null, js: null, map: null, mapAction: 'none', testFlight: false },
  latest: null,
  jsMessage: null,
  checking: false,
  lastCheck: null,
  checkError: null,
  download: null,
  unmetered: false,
});

export const getUpdateCenter = current.get;
export const subscribeUpdateCenter = current.subscribe;
export const useUpdateCenter = current.useValue;

export function setUpdateCenter(change: Partial<UpdateCenterState>): void {
  current.set({ ...current.get(), ...change });
}

export function setFound(change: Partial<UpdateFound>): void {
  setUpdateCenter({ found: { ...current.get().found, ...change } });
}

/** For components, which draw again only when a dot comes or goes. */
export function useUpdateBadges(): UpdateBadges {
  const last = useRef<UpdateBadges | null>(null);
  return useSyncExternalStore(subscribeUpdateCenter, () => {
    const next = badges(current.get().found);
    const before = last.current;
    if (before?.app === next.app && before.maps === next.maps) return before;
    last.current = next;
    return next;
  });
}

/** What outlasts the app. Times are UTC ms. */
export interface StoredUpdateState {
  /** Until when each prompt stays away. */
  snoozed: Record<string, number>;
  /** The map release that the driver doesn't want. */
  skippedMap: string | null;
  lastCatalogCheck: number;
  map: MapUpdate | null;
  /** The build that the system's notice announced. */
  noticedBuild: number | null;
  askedNotifications: boolean;
  /** For the trip log: number and date of the newer build. */
  waitingBuild: string | null;
}

const stored = storedValue<StoredUpdateState>(
  'app-update',
  jsonRecord({
    snoozed: {},
    skippedMap: null,
    lastCatalogCheck: 0,
    map: null,
    noticedBuild: null,
    askedNotifications: false,
    waitingBuild: null,
  }),
);

export const storedUpdates = stored.get;

/** A full disk costs a repeated question later, nothing else. */
export function storeUpdates(change: Partial<StoredUpdateState>): void {
  const before = stored.get();
  const names = Object.keys(change) as (keyof StoredUpdateState)[];
  if (names.every(name => change[name] === before[name])) return;
  try {
    stored.set({ ...before, ...change });
  } catch (error) {
    console.warn('what is known of updates is not stored', error);
  }
}
