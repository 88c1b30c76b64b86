import type { PlatformErrorKind } from '../../platform/errors';
import { jsonRecord, observable, storedValue } from '../../platform/observable';
import type { LatestBuild } from './appBuild';
import { badges, type MapUpdate, type UpdateFound } from './updateRules';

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
  checkErrorKind: PlatformErrorKind | null;
  download: BuildDownload | null;
  unmetered: boolean;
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

const NOTHING_FOUND: UpdateFound = {
  native: null,
  js: null,
  map: null,
  mapAction: 'none',
  testFlight: false,
};

/** What is known of updates: what screens show of it, and what outlasts the app. */
export class UpdateStore {
  private readonly shown = observable<UpdateCenterState>({
    found: NOTHING_FOUND,
    latest: null,
    jsMessage: null,
    checking: false,
    lastCheck: null,
    checkError: null,
    checkErrorKind: null,
    download: null,
    unmetered: false,
  });
  private readonly dots = observable(badges(NOTHING_FOUND));
  private readonly stored = storedValue<StoredUpdateState>(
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

  readonly getUpdateCenter = this.shown.get;
  readonly subscribeUpdateCenter = this.shown.subscribe;
  readonly useUpdateCenter = this.shown.useValue;
  /** For components, which draw again only when a dot comes or goes. */
  readonly useUpdateBadges = this.dots.useValue;
  readonly remembered = this.stored.get;

  show(change: Partial<UpdateCenterState>): void {
    this.shown.set({ ...this.shown.get(), ...change });
    const next = badges(this.shown.get().found);
    const { app, maps } = this.dots.get();
    if (next.app !== app || next.maps !== maps) this.dots.set(next);
  }

  showFound(change: Partial<UpdateFound>): void {
    this.show({ found: { ...this.shown.get().found, ...change } });
  }

  /** A full disk costs a repeated question later, nothing else. */
  remember(change: Partial<StoredUpdateState>): void {
    const before = this.stored.get();
    const names = Object.keys(change) as (keyof StoredUpdateState)[];
    if (names.every(name => change[name] === before[name])) return;
    try {
      this.stored.set({ ...before, ...change });
    } catch (error) {
      console.warn('what is known of updates is not stored', error);
    }
  }
}
