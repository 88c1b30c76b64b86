/*
 * Builds the offline map services around one shared store and hands out their members as plain
 * functions. Importing the module creates the single instance, which takes up any download left by
 * the last run. The store comes first because all the other services receive it, and downloads
 * also need the regions.
 */
import { UPDATES_ORIGIN } from '../settings/buildSettings';
import { ActiveCameras } from './activeCameras';
import { ActiveSearch } from './activeSearch';
import { BrokenFiles } from './brokenFiles';
import type { MapCatalog } from './catalog';
import { InstalledRegions } from './installedRegions';
import { MapDownloads } from './mapDownload';
import { MapPackStore } from './mapPackStore';
import { planJob } from './planDownload';
import { restoreDownload } from './restoreDownload';
import { ActiveRoadGraph } from './roadGraphFile';

/** The maps on this device: what is installed, what the server offers, and the one download between them. */
export class OfflineMaps {
  readonly packs: MapPackStore;
  readonly regions: InstalledRegions;
  readonly downloads: MapDownloads;
  readonly broken: BrokenFiles;
  readonly roadGraph: ActiveRoadGraph;
  readonly search: ActiveSearch;
  readonly cameras: ActiveCameras;

  /**
   * Leaving out origin selects UPDATES_ORIGIN, while an explicit null is kept and reaches
   * fetchCatalog through the store.
   */
  constructor({ origin = UPDATES_ORIGIN }: { origin?: string | null } = {}) {
    const left = restoreDownload();
    // The store must show the same leftover download that MapDownloads receives below, since
    // resuming reads its phase and bytes from the store.
    this.packs = new MapPackStore(origin, left?.shown ?? null);
    this.regions = new InstalledRegions(this.packs);
    this.downloads = new MapDownloads(this.packs, this.regions, left);
    this.broken = new BrokenFiles(this.packs);
    this.roadGraph = new ActiveRoadGraph(this.packs, this.broken);
    this.search = new ActiveSearch(this.packs, this.broken);
    this.cameras = new ActiveCameras(this.packs);
  }

  /** The bytes that a download started now would fetch. */
  readonly plannedBytes = (catalog: MapCatalog, region: string): number => {
    const entry = catalog.regions.find(offered => offered.region === region);
    // Zero also stands for a region the catalog lacks. Free space plays no part here;
    // downloadRegion checks it.
    return entry ? planJob(this.packs.getMapPacks().installed, catalog, entry).total : 0;
  };
}

/** The app's own, which everything below is bound to. */
export const offlineMaps = new OfflineMaps();

export const { plannedBytes, roadGraph: activeRoadGraph } = offlineMaps;
export const { getMapPacks, subscribeMapPacks, useMapPacks, loadCatalog } = offlineMaps.packs;
export const { setInstallGate, setActiveRegion, removeRegion } = offlineMaps.regions;
/**
 * These get called without their object, which works because they are arrow-function fields; an
 * ordinary method such as close() would lose its this.
 */
export const {
  downloadRegion,
  pauseDownload,
  resumeDownload,
  cancelDownload,
  setDownloadNetwork,
  onMapDownloadStep,
  onMapDownloadFailed,
} = offlineMaps.downloads;
export const { openActiveRoadGraph } = offlineMaps.roadGraph;
export const { activeSearchIndex } = offlineMaps.search;
export const { activeCameras } = offlineMaps.cameras;
