import type { Uri } from '../../platform/files';
import * as files from '../../platform/files';
import {
  type Fields,
  isListOf,
  isRecord,
  isRecordOf,
  isText,
  mended,
  optional,
} from '../../platform/records';
import type { CatalogRegion } from './catalog';
import { isBounds, isInnerPath, isName, isOutline, isSize } from './checkCatalog';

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
  /** The checksums of files that could not be opened although they are as they were installed. */
  refused?: string[];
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
  const file = packFile(RECORD);
  let stored: Partial<InstalledMaps> = {};
  try {
    const read: unknown = files.exists(file) ? JSON.parse(files.readText(file)) : null;
    if (isRecord(read)) stored = read;
  } catch (error) {
    console.warn('the record of installed maps is damaged', error);
  }
  const regions = Object.entries(isRecord(stored.regions) ? stored.regions : {});
  return {
    ...stored,
    common: mended<CommonRelease>(stored.common, { osm_date: isText, fingerprint: optional(isText) }),
    regions: Object.fromEntries(regions.map(([id, region]) => [id, readRegion(id, region)])),
    active: typeof stored.active === 'string' ? stored.active : null,
  };
}

const EVERYWHERE: CatalogRegion['bounds'] = [-180, -90, 180, 90];

/** Whatever is left of its record, a region stays listed: only so can the driver update it or free its room. */
function readRegion(id: string, stored: unknown): InstalledRegion {
  const file = optional(isRecordOf({ size: isSize, md5: isText }));
  const fields: Fields<InstalledRegion> = {
    region: [region => region === id, id],
    name: [isName, { uk: id, en: id }],
    bounds: [isBounds, EVERYWHERE],
    outline: optional(isOutline),
    osm_date: [isText, ''],
    size: [isSize, 0],
    md5: optional(isText),
    tiles: optional(isInnerPath),
    graph: file,
    search: file,
    refused: optional(isListOf(isText)),
  };
  const region = mended(stored, fields) ?? mended({}, fields)!;
  // The road graph counts from the middle of the region: around another one all its roads would be shifted.
  return region.bounds === EVERYWHERE ? { ...region, graph: undefined } : region;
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
