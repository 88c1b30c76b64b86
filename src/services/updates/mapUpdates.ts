import type { MapPacksState } from '../offline-map/mapPackStore';
import type { OfflineMaps } from '../offline-map/offlineMaps';
import { installedRelease, regionNeedsUpdate, releaseFingerprint } from '../offline-map/releases';
import { type MapUpdate, mapAction } from './updateRules';
import type { UpdateStore } from './updateStore';

/** Finds what is new for the region in use, and brings it. */
export class MapUpdates {
  constructor(
    private readonly store: UpdateStore,
    private readonly maps: OfflineMaps,
  ) {}

  /** Looks anew; with `start`, fetches what it finds when that costs the driver nothing. */
  refreshMap({ start = false } = {}): void {
    const { store } = this;
    const packs = this.maps.packs.getMapPacks();
    const { active } = packs.installed;
    const update = packs.catalog ? this.offeredUpdate(packs) : this.rememberedUpdate(packs);
    if (packs.catalog && !isSame(update, store.remembered().map)) store.remember({ map: update });

    const map = packs.download?.region === active ? null : update;
    const { found, unmetered } = store.getUpdateCenter();
    const action = mapAction(map, unmetered, store.remembered().skippedMap);
    if (found.mapAction !== action || !isSame(found.map, map)) store.showFound({ map, mapAction: action });
    if (start && map && action === 'auto' && !packs.download) void this.downloadMapUpdate(map.region);
  }

  /** As an automatic one: it waits for a network that costs nothing, and for the end of a drive. */
  readonly downloadMapUpdate = async (region: string): Promise<void> => {
    const { packs, downloads } = this.maps;
    if (packs.getMapPacks().catalog ?? (await packs.loadCatalog()))
      await downloads.downloadRegion(region, { auto: true });
  };

  /** The driver doesn't want this release of the map. */
  readonly skipMap = (release: string): void => {
    this.store.remember({ skippedMap: release });
    this.refreshMap();
  };

  private offeredUpdate({ installed, catalog }: MapPacksState): MapUpdate | null {
    const { active: region } = installed;
    if (!catalog || region === null || !regionNeedsUpdate(installed, catalog, region)) return null;
    const { name } = catalog.regions.find(offered => offered.region === region)!;
    const release = releaseFingerprint(catalog, region)!;
    const bytes = this.maps.plannedBytes(catalog, region);
    return { region, name, osmDate: catalog.osm_date, release, bytes };
  }

  /** What an earlier run found, while it is not installed. */
  private rememberedUpdate({ installed }: MapPacksState): MapUpdate | null {
    const { map } = this.store.remembered();
    if (!map?.release || map.region !== installed.active) return null;
    return installedRelease(installed, map.region) === map.release ? null : map;
  }
}

function isSame(one: MapUpdate | null, other: MapUpdate | null): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}
