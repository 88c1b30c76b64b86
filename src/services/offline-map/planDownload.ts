/*
 * Compares the installed maps with the catalog part by part and turns each difference into files
 * to fetch. The same four flags choose the files and go into the plan, so the two agree. The plan
 * starts at file 0 with nothing done, and its total is the sum of the listed sizes.
 */
import { assetUrl, type CatalogAsset, type CatalogRegion, type MapCatalog } from './catalog';
import type { DownloadPlan, MapJobFile } from './downloadJob';
import { COMMON_STAGING, graphName, type InstalledMaps, PART, searchName, tilesName } from './installedMaps';
import { commonCurrent, commonFingerprint, graphCurrent, searchCurrent, tilesCurrent } from './releases';

/** Lists what differs between the installed maps and the catalog. */
export function planJob(installed: InstalledMaps, catalog: MapCatalog, region: CatalogRegion): DownloadPlan {
  const { osm_date } = catalog;
  const id = region.region;
  const common = !commonCurrent(installed, catalog);
  const tiles = !tilesCurrent(installed, region);
  const graph = !graphCurrent(installed, region);
  const search = !searchCurrent(installed, region);

  const fileOf = (item: CatalogAsset, dest: string): MapJobFile => {
    const { size, md5, asset: label } = item;
    return { url: assetUrl(catalog, item), dest, size, md5, label };
  };
  const files: MapJobFile[] = [];
  // All of them, also the unchanged: the whole folder is replaced.
  if (common) files.push(...catalog.common.map(file => fileOf(file, `${COMMON_STAGING}/${file.path}`)));
  if (tiles) files.push(fileOf(region, tilesName(id) + PART));
  // `graphCurrent` is also true when the region offers no graph, so the `!` is reached only with
  // an asset there. The same holds for `search` below.
  if (graph) files.push(fileOf(region.graph!, graphName(id) + PART));
  if (search) files.push(fileOf(region.search!, searchName(id) + PART));
  return {
    region,
    osm_date,
    common: common ? { osm_date, fingerprint: commonFingerprint(catalog) } : null,
    tiles,
    graph,
    search,
    files,
    index: 0,
    done: 0,
    total: files.reduce((sum, { size }) => sum + size, 0),
  };
}
