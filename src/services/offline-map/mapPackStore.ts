import { PlatformError, type PlatformErrorKind } from '../../platform/errors';
import { type Observable, observable } from '../../platform/observable';
import { CatalogFormatError, fetchCatalog, type MapCatalog } from './catalog';
import type { MapDownload } from './downloadJob';
import { type InstalledMaps, readInstalled, writeInstalled } from './installedMaps';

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
  catalogErrorKind: PlatformErrorKind | null;
  /** It failed because the server's maps need a newer app. */
  catalogTooNew: boolean;
  download: MapDownload | null;
  /** Why the last download failed or did not start. */
  downloadError: string | null;
  /** What kind of failure that was, for a sentence in the driver's language. */
  downloadErrorKind: PlatformErrorKind | null;
}

/** Until the room of removed files can be used. */
const ROOM_AFTER_MS = 2000;

type DownloadState = Pick<MapPacksState, 'download' | 'downloadError' | 'downloadErrorKind'>;

/** Reads the record of installed maps once; from then on the state in memory is the truth. */
export class MapPackStore {
  private readonly state: Observable<MapPacksState>;
  readonly getMapPacks: () => MapPacksState;
  readonly subscribeMapPacks: Observable<MapPacksState>['subscribe'];
  readonly useMapPacks: () => MapPacksState;

  constructor(
    private readonly origin: string | null,
    download: MapDownload | null,
  ) {
    this.state = observable<MapPacksState>({
      installed: readInstalled(),
      catalog: null,
      catalogAt: null,
      catalogLoading: false,
      catalogError: null,
      catalogErrorKind: null,
      catalogTooNew: false,
      download,
      downloadError: null,
      downloadErrorKind: null,
    });
    this.getMapPacks = this.state.get;
    this.subscribeMapPacks = this.state.subscribe;
    this.useMapPacks = this.state.useValue;
  }

  saveInstalled(installed: InstalledMaps): void {
    writeInstalled(installed);
    this.change({ installed });
  }

  /** For what holds in any case. A full disk may have room for the record in a moment, when files have been removed. */
  saveWhenPossible(installed: InstalledMaps): void {
    try {
      this.saveInstalled(installed);
    } catch {
      this.change({ installed });
      setTimeout(() => this.saveLate(installed), ROOM_AFTER_MS);
    }
  }

  showDownload(change: Partial<DownloadState>): void {
    this.change(change);
  }

  /** Null: it failed, and the state says why, or a load is under way already. */
  readonly loadCatalog = async (): Promise<MapCatalog | null> => {
    if (this.getMapPacks().catalogLoading) return null;
    this.change({ catalogLoading: true, catalogError: null });
    try {
      const catalog = await fetchCatalog(this.origin);
      this.change({ catalog, catalogAt: Date.now(), catalogLoading: false, catalogTooNew: false });
      return catalog;
    } catch (error) {
      this.change({
        catalogLoading: false,
        catalogError: (error as Error).message,
        catalogErrorKind: error instanceof PlatformError ? error.kind : null,
        catalogTooNew: error instanceof CatalogFormatError,
      });
      return null;
    }
  };

  private saveLate(installed: InstalledMaps): void {
    if (this.getMapPacks().installed !== installed) return;
    try {
      writeInstalled(installed);
    } catch (error) {
      // The next start goes by the old record: a region without its files can be removed again.
      console.warn('the record of installed maps is old', error);
    }
  }

  private change(change: Partial<MapPacksState>): void {
    this.state.set({ ...this.state.get(), ...change });
  }
}
