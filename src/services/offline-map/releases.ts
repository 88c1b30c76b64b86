import * as files from '../../platform/files';
import type { CatalogAsset, CatalogRegion, CommonFile, MapCatalog } from './catalog';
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

/** Changes when a common file is added, removed, moved or changed. */
export function commonFingerprint({ common }: { common: Pick<CommonFile, 'path' | 'md5'>[] }): string {
  // By code units: every phone must get the same order, whatever its language.
  const sorted = common.toSorted((a, b) => (a.path < b.path ? -1 : Number(a.path > b.path)));
  return fnv1a(sorted.map(({ path, md5 }) => `${path}:${md5};`).join(''));
}

/** Names what a region's download would bring; null when the catalog doesn't offer the region. */
export function releaseFingerprint(catalog: MapCatalog, region: string): string | null {
  const entry = catalog.regions.find(offered => offered.region === region);
  return entry ? regionFingerprint(region, entry, commonFingerprint(catalog)) : null;
}

/** Names what is installed of a region: the same as `releaseFingerprint` when nothing is left to download. */
export function installedRelease(installed: InstalledMaps, region: string): string | null {
  const record = installedRegion(installed, region);
  return record ? regionFingerprint(region, record, installed.common?.fingerprint) : null;
}

function regionFingerprint(
  region: string,
  { md5, graph, search }: { md5?: string; graph?: InstalledFile; search?: InstalledFile },
  common: string | undefined,
): string {
  return fnv1a([region, md5 ?? '?', graph?.md5 ?? '', search?.md5 ?? '', common ?? '?'].join(':'));
}

/** Whether an installed region differs from the catalog, or has lost a file. */
export function regionNeedsUpdate(
  installed: InstalledMaps,
  catalog: MapCatalog | null,
  region: string,
): boolean {
  const entry = catalog?.regions.find(offered => offered.region === region);
  if (!catalog || !entry || !installedRegion(installed, region)) return false;
  return !(
    tilesCurrent(installed, entry) &&
    graphCurrent(installed, entry) &&
    searchCurrent(installed, entry) &&
    commonCurrent(installed, catalog)
  );
}

export function tilesCurrent(installed: InstalledMaps, { region, md5 }: CatalogRegion): boolean {
  const record = installedRegion(installed, region);
  return record?.md5 === md5 && files.exists(packFile(tilesName(region, record)));
}

export function graphCurrent(installed: InstalledMaps, { region, graph }: CatalogRegion): boolean {
  return isCurrent(graph, installedRegion(installed, region)?.graph, graphName(region));
}

export function searchCurrent(installed: InstalledMaps, { region, search }: CatalogRegion): boolean {
  return isCurrent(search, installedRegion(installed, region)?.search, searchName(region));
}

function isCurrent(offered: CatalogAsset | undefined, have: InstalledFile | undefined, name: string) {
  return !offered || (have?.md5 === offered.md5 && files.exists(packFile(name)));
}

export function commonCurrent({ common }: InstalledMaps, catalog: MapCatalog): boolean {
  return common?.fingerprint === commonFingerprint(catalog) && files.exists(packFile(`${COMMON}/style.json`));
}

/** The 32-bit FNV-1a hash in 8 hex digits. Only for ASCII texts. */
function fnv1a(text: string): string {
  let hash = 2166136261;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return (hash >>> 0).toString(16).padStart(8, '0');
}
