import type { Uri } from '../../platform/files';
import * as files from '../../platform/files';
import {
  COMMON,
  graphName,
  type InstalledFile,
  type InstalledMaps,
  installedRegion,
  packFile,
  searchName,
  tilesName,
} from './installedMaps';

// Each of these looks at the disk when it is called. Null means: do without that file.

/** A file of the active region. */
export interface ActiveFile {
  region: string;
  file: Uri;
  md5: string;
  /** Names one release of one region's file. */
  key: string;
}

export function activeGraphFile(installed: InstalledMaps): ActiveFile | null {
  const record = installedRegion(installed, installed.active);
  return activeFile(installed.active, record?.graph, graphName);
}

/** The key of `activeGraphFile`, without a look at the disk. */
export function activeGraphKey(installed: InstalledMaps): string | null {
  const { active } = installed;
  const graph = installedRegion(installed, active)?.graph;
  return active !== null && graph ? releaseKey(active, graph) : null;
}

export function activeSearchFile(installed: InstalledMaps): ActiveFile | null {
  const record = installedRegion(installed, installed.active);
  return activeFile(installed.active, record?.search, searchName);
}

function activeFile(
  region: string | null,
  entry: InstalledFile | undefined,
  nameOf: (region: string) => string,
): ActiveFile | null {
  if (region === null || !entry) return null;
  const file = packFile(nameOf(region));
  return files.exists(file) ? { region, file, md5: entry.md5, key: releaseKey(region, entry) } : null;
}

function releaseKey(region: string, { md5 }: InstalledFile): string {
  return `${region}:${md5}`;
}

/** The map style as the pack brings it, with the addresses of its files filled in. Throws when it is damaged. */
export function readActiveStyle(installed: InstalledMaps): object | null {
  const { active, common } = installed;
  const record = installedRegion(installed, active);
  if (active === null || !record || !common) return null;
  const tiles = packFile(tilesName(active, record));
  const style = packFile(`${COMMON}/style.json`);
  if (!files.exists(tiles) || !files.exists(style)) return null;
  // Functions, since "$" in a replacing text has a meaning of its own.
  const text = files
    .readText(style)
    .replaceAll('{common}', () => packFile(COMMON))
    .replaceAll('{tiles}', () => tiles);
  return JSON.parse(text);
}

/** Changes whenever the common files do. */
export function commonKey({ common }: InstalledMaps): string | null {
  return common && (common.fingerprint ?? common.osm_date);
}

/** The speed cameras, with a key that changes when the file does. No region needs to be active. */
export function activeCamerasFile(installed: InstalledMaps): { key: string; file: Uri } | null {
  const key = commonKey(installed);
  const file = packFile(`${COMMON}/cameras.json`);
  return key !== null && files.exists(file) ? { key, file } : null;
}

/** The outline of land and borders around the active region. */
export function readActiveWorld({ active, common }: InstalledMaps): { url: Uri; region: string } | null {
  const url = packFile(`${COMMON}/world.geojson`);
  return active !== null && common && files.exists(url) ? { url, region: active } : null;
}
