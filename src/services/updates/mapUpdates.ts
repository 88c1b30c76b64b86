import { downloadRegion } from '../offline-map/mapDownload';
import { getMapPacks, loadCatalog, type MapPacksState } from '../offline-map/mapPackStore';
import { plannedBytes } from '../offline-map/planDownload';
import { installedRelease, regionNeedsUpdate, releaseFingerprint } from '../offline-map/releases';
import { type MapUpdate, mapAction } from './updateRules';
import { getUpdateCenter, setFound, storedUpdates, storeUpdates } from './updateState';

/** Sees what is new for the region in use; with `start`, fetches it when that costs the driver nothing. */
export function refreshMap({ start = false } = {}): void {
  const packs = getMapPacks();
  const { active } = packs.installed;
  const update = packs.catalog ? offeredUpdate(packs) : rememberedUpdate(packs);
  if (packs.catalog && JSON.stringify(update) !== JSON.stringify(storedUpdates().map))
    storeUpdates({ map: update });

  const map = packs.download?.region === active ? null : update;
  const action = mapAction(map, getUpdateCenter().unmetered, storedUpdates().skippedMap);
  const { found } = getUpdateCenter();
  if (found.mapAction !== action || JSON.stringify(found.map) !== JSON.stringify(map))
    setFound({ map, mapAction: action });
  if (start && map && action === 'auto' && !packs.download) void downloadMapUpdate(map.region);
}

/** As an automatic one: it waits for a network that costs nothing, and for the end of a drive. */
export async function downloadMapUpdate(region: string): Promise<void> {
  if (getMapPacks().catalog ?? (await loadCatalog())) await downloadRegion(region, { auto: true });
}

/** The driver doesn't want this release of the map. */
export function skipMap(release: string): void {
  storeUpdates({ skippedMap: release });
  refreshMap();
}

function offeredUpdate({ installed, catalog }: MapPacksState): MapUpdate | null {
  const { active: region } = installed;
  if (!catalog || region === null || !regionNeedsUpdate(installed, catalog, region)) return null;
  const { name } = catalog.regions.find(offered => offered.region === region)!;
  const release = releaseFingerprint(catalog, region)!;
  return { region, name, osmDate: catalog.osm_date, release, bytes: plannedBytes(catalog, region) };
}

/** What an earlier run found, while it is not installed. */
function rememberedUpdate({ installed }: MapPacksState): MapUpdate | null {
  const { map } = storedUpdates();
  if (!map?.release || map.region !== installed.active) return null;
  return installedRelease(installed, map.region) === map.release ? null : map;
}
