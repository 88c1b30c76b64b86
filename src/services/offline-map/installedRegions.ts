import type { Unsubscribe } from '../../platform/emitter';
import type { MapDownloadJob } from './downloadJob';
import {
  COMMON,
  graphName,
  type InstalledMaps,
  installedRegion,
  removeIfThere,
  searchName,
  tilesName,
} from './installedMaps';
import { moveIntoPlace, removeOldTiles } from './installFiles';
import { withInstalled } from './installRecord';
import type { MapPackStore } from './mapPackStore';

/** Tells when the map may change under the driver. */
export interface InstallGate {
  allowed(): boolean;
  subscribe(listener: () => void): Unsubscribe;
}

/** Puts regions in place and takes them away, and says which one the app uses. */
export class InstalledRegions {
  private gate: InstallGate = { allowed: () => true, subscribe: () => () => {} };
  private dropPending: Unsubscribe = () => {};

  constructor(private readonly packs: MapPackStore) {}

  readonly setInstallGate = (gate: InstallGate): void => {
    this.gate = gate;
  };

  get installGate(): InstallGate {
    return this.gate;
  }

  /** Puts verified files in place and records them. Cut short anywhere, it can run again. */
  install(job: MapDownloadJob): void {
    moveIntoPlace(job);
    const before = this.packs.getMapPacks().installed;
    const id = job.region.region;
    const isNew = !installedRegion(before, id);
    // An update never changes which region is active.
    const activates = !installedRegion(before, before.active) || (isNew && this.gate.allowed());
    const installed = withInstalled(before, job, activates);
    this.packs.saveInstalled(installed);
    // Only now: until here the old record needed them.
    removeOldTiles(id, installed);
    if (isNew && !activates) this.activateWhenAllowed(id);
  }

  /** Does nothing for a region that is not installed. */
  readonly setActiveRegion = (region: string): void => {
    this.dropPending();
    const { installed } = this.packs.getMapPacks();
    if (installedRegion(installed, region)) this.packs.saveWhenPossible({ ...installed, active: region });
  };

  readonly removeRegion = (region: string): void => {
    const { installed, download } = this.packs.getMapPacks();
    const record = installedRegion(installed, region);
    for (const name of [tilesName(region, record), graphName(region), searchName(region)]) {
      removeIfThere(name);
    }

    const { [region]: _, ...regions } = installed.regions;
    const left = Object.keys(regions);
    let { active, common }: InstalledMaps = installed;
    if (active === region) active = left[0] ?? null;
    // A running download counts on the common files that it found.
    if (left.length === 0 && !download) {
      removeIfThere(COMMON);
      common = null;
    }
    this.packs.saveWhenPossible({ ...installed, common, regions, active });
  };

  /** Makes the region active at the next moment that suits the driver, unless another is chosen before. */
  private activateWhenAllowed(region: string): void {
    this.dropPending();
    this.dropPending = this.gate.subscribe(() => {
      if (this.gate.allowed()) this.setActiveRegion(region);
    });
  }
}
