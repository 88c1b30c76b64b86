import type { Unsubscribe } from '../../platform/errors';
import {
  COMMON,
  graphName,
  type InstalledMaps,
  installedRegion,
  removeIfThere,
  searchName,
  tilesName,
} from './installedMaps';
import { getMapPacks, saveInstalled } from './mapPackStore';

/** Tells when the map may change under the driver. */
export interface InstallGate {
  allowed(): boolean;
  subscribe(listener: () => void): Unsubscribe;
}

let gate: InstallGate = { allowed: () => true, subscribe: () => () => {} };
let dropPending: Unsubscribe = () => {};

export function setInstallGate(next: InstallGate): void {
  gate = next;
}

export const installGate = (): InstallGate => gate;

/** Makes the region active at the next moment that suits the driver, unless another is chosen before. */
export function activateWhenAllowed(region: string): void {
  dropPending();
  dropPending = gate.subscribe(() => {
    if (!gate.allowed()) return;
    setActiveRegion(region);
  });
}

/** Does nothing for a region that is not installed. */
export function setActiveRegion(region: string): void {
  dropPending();
  const { installed } = getMapPacks();
  if (installedRegion(installed, region)) saveInstalled({ ...installed, active: region });
}

export function removeRegion(region: string): void {
  const { installed, download } = getMapPacks();
  const record = installedRegion(installed, region);
  for (const name of [tilesName(region, record), graphName(region), searchName(region)]) removeIfThere(name);

  const { [region]: _, ...regions } = installed.regions;
  const left = Object.keys(regions);
  let { active, common }: InstalledMaps = installed;
  if (active === region) active = left[0] ?? null;
  // A running download counts on the common files that it found.
  if (left.length === 0 && !download) {
    removeIfThere(COMMON);
    common = null;
  }
  saveInstalled({ common, regions, active });
}
