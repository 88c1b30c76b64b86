import type { CatalogRegion } from '../../services/offline-map/catalog';
import type { DownloadNetworkKind } from '../../services/offline-map/downloadNetwork';
import type { MapPacksState } from '../../services/offline-map/mapPackStore';
import type { OfflineMaps } from '../../services/offline-map/offlineMaps';

/** The region to begin with: the one whose files were lost, or else the first on offer. */
export function firstRegion({ catalog, installed, download }: MapPacksState): CatalogRegion | undefined {
  const wanted = download?.region ?? installed.active;
  return catalog?.regions.find(({ region }) => region === wanted) ?? catalog?.regions[0];
}

/**
 * Loads the catalog and starts the first download, by itself only where that costs nothing, and once: what the
 * driver cancelled stays away.
 */
export async function bringFirstMap(
  { packs, downloads }: OfflineMaps,
  { network, byDriver = false }: { network?: DownloadNetworkKind; byDriver?: boolean },
): Promise<void> {
  const { getMapPacks, loadCatalog } = packs;
  const isFirst = getMapPacks().catalog === null;
  if (isFirst || byDriver) await loadCatalog();
  const { download, catalogError } = getMapPacks();
  const region = firstRegion(getMapPacks());
  if (!region || download || catalogError) return;
  if (byDriver || (isFirst && network === 'unmetered')) await downloads.downloadRegion(region.region);
}
