import type { TextKey } from '../../i18n/strings';
import type { CatalogRegion, MapCatalog } from '../../services/offline-map/catalog';
import type { InstalledRegion } from '../../services/offline-map/installedMaps';
import type { MapPacksState } from '../../services/offline-map/mapPackStore';

type Language = keyof CatalogRegion['name'];

/** One region of the list: on offer, installed, or both. */
export interface RegionRow {
  region: string;
  name: string;
  /** Size of a whole download, or of what is installed where the server no longer has the region. */
  bytes: number;
  isInstalled: boolean;
  isActive: boolean;
  isDownloading: boolean;
  /** Nothing stands in the way of its download. */
  isDownloadable: boolean;
}

/** The whole country first, then all others by their names. */
export function regionRows(
  { catalog, installed, download }: Pick<MapPacksState, 'catalog' | 'installed' | 'download'>,
  language: Language,
): RegionRow[] {
  const offered = new Set(catalog?.regions.map(({ region }) => region));
  const left = Object.values(installed.regions).filter(({ region }) => !offered.has(region));
  const { compare } = new Intl.Collator(language);
  const isCountry = ({ region }: RegionRow) => region === 'ukraine';
  return [...(catalog?.regions ?? []), ...left]
    .map(record => {
      const { region } = record;
      const isInstalled = Object.hasOwn(installed.regions, region);
      return {
        region,
        name: nameOf(record, language),
        bytes: bytesOf(record),
        isInstalled,
        isActive: isInstalled && installed.active === region,
        isDownloading: download?.region === region,
        isDownloadable: !download && !isInstalled && offered.has(region),
      };
    })
    .sort((a, b) => Number(isCountry(b)) - Number(isCountry(a)) || compare(a.name, b.name));
}

export function nameOf({ name, region }: Pick<CatalogRegion, 'name' | 'region'>, language: Language): string {
  return name[language] ?? name.uk ?? region;
}

export function bytesOf({ size, graph, search }: CatalogRegion | InstalledRegion): number {
  return size + (graph?.size ?? 0) + (search?.size ?? 0);
}

export const CATALOG_FRESH_MS = 600_000;

export function isCatalogStale(
  { catalog, catalogAt }: { catalog: MapCatalog | null; catalogAt: number | null },
  nowMs: number,
): boolean {
  // The phone's clock may have been far ahead when the catalog came.
  return !catalog || catalogAt === null || Math.abs(nowMs - catalogAt) > CATALOG_FRESH_MS;
}

/** In the driver's words; the services' own are English, and for developers. */
export function catalogProblem({ catalogError, catalogTooNew }: MapPacksState): TextKey | null {
  if (!catalogError) return null;
  return catalogTooNew ? 'mapsNeedNewerApp' : 'mapsNotLoaded';
}

export function downloadProblem({ downloadError, downloadErrorKind }: MapPacksState): TextKey | null {
  if (!downloadError) return null;
  return downloadErrorKind === 'space' ? 'mapNoSpace' : 'mapDownloadFailed';
}
