import type { Uri } from '../../platform/errors';
import * as files from '../../platform/files';
import type { CatalogRegion } from './catalog';

/** What "installed.json" holds. Records are replaced, never changed in place. */
export interface InstalledMaps {
  common: CommonRelease | null;
  /** By region id, in the order in which they were first installed. */
  regions: Record<string, InstalledRegion>;
  /** The region that the app uses. */
  active: string | null;
}

/** The common files that are installed. */
export interface CommonRelease {
  osm_date: string;
  /** Absent in old records. */
  fingerprint?: string;
}

export interface InstalledFile {
  size: number;
  md5: string;
}

/** `size` and `md5` are those of the tile file. */
export interface InstalledRegion extends Omit<CatalogRegion, 'asset' | 'md5' | 'graph' | 'search'> {
  osm_date: string;
  md5?: string;
  /** The name of the tile file. Old records have none: then it is called after the region alone. */
  tiles?: string;
  graph?: InstalledFile;
  search?: InstalledFile;
}

export const COMMON = 'common';
/** Common files on their way: the whole folder takes the other's place at once. */
export const COMMON_STAGING = 'common.staging';
/** Ends the names of region files on their way. */
export const PART = '.part';

const FOLDER: Uri = `${files.documentsUri}/maps`;
const RECORD = 'installed.json';

/** The address of a file or folder of the map packs, from its plain path. */
export function packFile(path: string): Uri {
  return `${FOLDER}/${encodeURI(path).replace(/[?#]/g, encodeURIComponent)}`;
}

export const graphName = (region: string) => `${region}.graph.bin`;
export const searchName = (region: string) => `${region}.search.bin`;
export const tilesName = (region: string, record?: InstalledRegion) => record?.tiles ?? `${region}.pmtiles`;

/** A region's record. Ids come from a server, so "constructor" must not find what every object has. */
export function installedRegion(
  { regions }: InstalledMaps,
  region: string | null,
): InstalledRegion | undefined {
  return region !== null && Object.hasOwn(regions, region) ? regions[region] : undefined;
}

/** A missing or damaged record means that no maps are installed. */
export function readInstalled(): InstalledMaps {
  const nothing: InstalledMaps = { common: null, regions: {}, active: null };
  const file = packFile(RECORD);
  if (!files.exists(file)) return nothing;
  try {
    return { ...nothing, ...JSON.parse(files.readText(file)) };
  } catch (error) {
    console.warn('the record of installed maps is damaged', error);
    return nothing;
  }
}

export function writeInstalled(installed: InstalledMaps): void {
  files.makeFolder(FOLDER);
  files.writeText(packFile(RECORD), JSON.stringify(installed));
}

/** The files and folders that lie directly in the map folder. */
export function packNames(): string[] {
  return files.exists(FOLDER) ? files.list(FOLDER).map(({ name }) => name) : [];
}

export function removeIfThere(path: string): void {
  const file = packFile(path);
  if (files.exists(file)) files.remove(file);
}
