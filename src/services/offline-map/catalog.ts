import { get } from '../../platform/http';
import { getInTime } from '../../platform/httpInTime';
import { checkCatalog } from './checkCatalog';

/** A file of a release: its name on the server, its size and checksum. */
export interface CatalogAsset {
  asset: string;
  /** Bytes. */
  size: number;
  md5: string;
}

/** A file that all regions share. */
export interface CommonFile extends CatalogAsset {
  /** Where it goes inside the folder of common files. */
  path: string;
}

/** A region on offer; its own asset is the archive of map tiles. */
export interface CatalogRegion extends CatalogAsset {
  region: string;
  name: { uk: string; en: string };
  /** Degrees. */
  bounds: [west: number, south: number, east: number, north: number];
  /** The region's shape: rings of [longitude, latitude]. */
  outline?: [lon: number, lat: number][][];
  graph?: CatalogAsset;
  search?: CatalogAsset;
}

export interface MapCatalog {
  format: number;
  /** The day of the map data, YYYY-MM-DD, which also names the release. */
  osm_date: string;
  common: CommonFile[];
  regions: CatalogRegion[];
  /** The release's folder on the server, with "/" at the end. */
  baseUrl: string;
}

const FORMAT = 2;
const NOTHING_PUBLISHED = 'No map release published yet';

/** A browser may otherwise answer from what it kept, and a new release would go unseen for days. */
const FRESH = { 'cache-control': 'no-cache' };
/** More than any catalog has: that of a whole country with all its outlines takes a few million. */
const MAX_BYTES = 50_000_000;

/** The server's maps need a newer app. */
export class CatalogFormatError extends Error {
  constructor(readonly format: unknown) {
    super(`Unsupported map catalog format ${format}`);
  }
}

/** The catalog of the current release. What it says ends up in file names, so it is checked here and trusted afterwards. */
export async function fetchCatalog(origin: string | null, signal?: AbortSignal): Promise<MapCatalog> {
  if (!origin) throw new Error('No map source in this build (UPDATES_ORIGIN)');
  const latest = await getInTime(`${origin}/maps/latest.json`, {
    signal,
    headers: FRESH,
    maxBytes: MAX_BYTES,
  });
  if (latest.status === 404) throw new Error(NOTHING_PUBLISHED);
  if (!isSuccess(latest.status)) throw new Error(`Map catalog: HTTP ${latest.status}`);
  const date = JSON.parse(latest.body)?.osm_date;
  if (typeof date !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(date)) {
    throw new Error('Map catalog: no current release');
  }

  const baseUrl = `${origin}/maps/${date}/`;
  const index = await get(`${baseUrl}index.json`, { signal, headers: FRESH, maxBytes: MAX_BYTES });
  if (!isSuccess(index.status)) throw new Error(`index.json: HTTP ${index.status}`);
  const catalog = JSON.parse(index.body);
  if (catalog?.format !== FORMAT) throw new CatalogFormatError(catalog?.format);
  checkCatalog(catalog);
  if (catalog.regions.length === 0) throw new Error(NOTHING_PUBLISHED);
  return { ...catalog, baseUrl };
}

/** Where a file of the catalog is downloaded from. All lie side by side in the release's folder. */
export function assetUrl(catalog: MapCatalog, { asset }: { asset: string }): string {
  return catalog.baseUrl + encodeURIComponent(asset);
}

const isSuccess = (status: number) => status >= 200 && status < 300;
