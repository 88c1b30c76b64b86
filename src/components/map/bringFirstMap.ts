import type { Unsubscribe } from '../../platform/emitter';
import type { onDownloadNetwork } from '../../services/offline-map/downloadNetwork';
import type { MapPacksState } from '../../services/offline-map/mapPackStore';
import type { OfflineMaps } from '../../services/offline-map/offlineMaps';
import { regionNeedsUpdate } from '../../services/offline-map/releases';
import { isFirstMapBrought, markFirstMapBrought } from '../../services/settings/preferences';

/**
 * Brings a newcomer's map without a question where there is nothing to choose and nothing to pay, and the files that
 * the region in use has lost. What the driver cancels or deletes stays away. A list of maps that a lost network kept
 * away comes with the network.
 */
export function bringFirstMap(
  { packs, downloads }: OfflineMaps,
  onNetwork: typeof onDownloadNetwork,
): Unsubscribe {
  let isFree = false;
  let isDone = false;
  const look = () => {
    const state = packs.getMapPacks();
    const region = lostRegion(state) ?? onlyRegion(state);
    isDone ||= state.download !== null;
    if (isDone || !isFree || !region) return;
    isDone = true;
    markFirstMapBrought();
    void downloads.downloadRegion(region);
  };
  const ends = [
    packs.subscribeMapPacks(look),
    onNetwork(network => {
      isFree = network === 'unmetered';
      if (network !== 'none' && !packs.getMapPacks().catalog) void packs.loadCatalog();
      look();
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
}

function lostRegion({ catalog, installed }: MapPacksState): string | undefined {
  const { active } = installed;
  return active !== null && regionNeedsUpdate(installed, catalog, active) ? active : undefined;
}

function onlyRegion({ catalog }: MapPacksState): string | undefined {
  return catalog?.regions.length === 1 && !isFirstMapBrought() ? catalog.regions[0].region : undefined;
}
