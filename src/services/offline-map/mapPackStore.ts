import { useSyncExternalStore } from 'react';
import { Emitter } from '../../platform/emitter';
import type { PlatformErrorKind, Unsubscribe } from '../../platform/errors';
import { CatalogFormatError, fetchCatalog, type MapCatalog } from './catalog';
import type { MapDownload } from './downloadJob';
import { type InstalledMaps, readInstalled, writeInstalled } from './installedMaps';
import { restoreDownload } from './restoreDownload';

/** Everything about the offline maps that screens show. Replaced whole on every change. */
export interface MapPacksState {
  /** Stays the same object until the installed maps change. */
  installed: InstalledMaps;
  /** The last catalog that this run of the app loaded, and when, in UTC milliseconds. */
  catalog: MapCatalog | null;
  catalogAt: number | null;
  catalogLoading: boolean;
  /** Why the last load failed. */
  catalogError: string | null;
  /** It failed because the server's maps need a newer app. */
  catalogTooNew: boolean;
  download: MapDownload | null;
  /** Why the last download failed or did not start. */
  downloadError: string | null;
  /** What kind of failure that was, for a sentence in the driver's language. */
  downloadErrorKind: PlatformErrorKind | null;
}

const changed = new Emitter();
const built = new Emitter();
let state: MapPacksState | null = null;

/** The first call reads what is on the disk; from then on the state in memory is the truth. */
export function getMapPacks(): MapPacksState {
  if (!state) {
    state = {
      installed: readInstalled(),
      ...{ catalog: null, catalogAt: null, catalogLoading: false, catalogError: null, catalogTooNew: false },
      ...{ download: restoreDownload(), downloadError: null, downloadErrorKind: null },
    };
    built.emit();
  }
  return state;
}

export function subscribeMapPacks(listener: () => void): Unsubscribe {
  return changed.on(listener);
}

export function useMapPacks(): MapPacksState {
  return useSyncExternalStore(subscribeMapPacks, getMapPacks, getMapPacks);
}

/** Runs when the state is first read, and so right after the app's start. */
export function whenMapPacksBuilt(run: () => void): void {
  if (state) run();
  else built.on(run);
}

export function setMapPacks(change: Partial<MapPacksState>): void {
  state = { ...getMapPacks(), ...change };
  changed.emit();
}

export function saveInstalled(installed: InstalledMaps): void {
  writeInstalled(installed);
  setMapPacks({ installed });
}

/** Null: it failed, and the state says why, or a load is under way already. */
export async function loadCatalog(): Promise<MapCatalog | null> {
  if (getMapPacks().catalogLoading) return null;
  setMapPacks({ catalogLoading: true, catalogError: null });
  try {
    const catalog = await fetchCatalog();
    setMapPacks({ catalog, catalogAt: Date.now(), catalogLoading: false, catalogTooNew: false });
    return catalog;
  } catch (error) {
    setMapPacks({
      catalogLoading: false,
      catalogError: (error as Error).message,
      catalogTooNew: error instanceof CatalogFormatError,
    });
    return null;
  }
}
