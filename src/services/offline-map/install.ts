import type { CatalogAsset } from './catalog';
import type { MapDownloadJob } from './downloadJob';
import { type InstalledFile, type InstalledRegion, installedRegion } from './installedMaps';
import { activateWhenAllowed, installGate } from './installedRegions';
import { moveIntoPlace, newTilesName, removeOldTiles } from './installFiles';
import { getMapPacks, saveInstalled } from './mapPackStore';

/** Puts verified files in place and records them. Cut short anywhere, it can run again. */
export function install(job: MapDownloadJob): void {
  moveIntoPlace(job);
  const before = getMapPacks().installed;
  const id = job.region.region;
  const old = installedRegion(before, id);
  // An update never changes which region is active.
  const activates = !installedRegion(before, before.active) || (!old && installGate().allowed());
  const installed = {
    common: job.common ?? before.common,
    regions: { ...before.regions, [id]: recordOf(job, old) },
    active: activates ? id : before.active,
  };
  saveInstalled(installed);
  // Only now: until here the old record needed them.
  removeOldTiles(id, installed);
  if (!old && !activates) activateWhenAllowed(id);
}

/** What was not fetched stays as the old record has it; name and outline always come from the new catalog. */
function recordOf(job: MapDownloadJob, old: InstalledRegion | undefined): InstalledRegion {
  const { asset, sha256, md5, size, graph, search, ...shown } = job.region as typeof job.region & {
    sha256?: string;
  };
  const tiles = job.tiles
    ? { osm_date: job.osm_date, size, md5, tiles: newTilesName(job.region) }
    : {
        osm_date: old?.osm_date ?? job.osm_date,
        size: old?.size ?? size,
        md5: old?.md5,
        tiles: old?.tiles,
      };
  return {
    ...shown,
    ...tiles,
    graph: job.graph ? sizeAndSum(graph!) : old?.graph,
    search: job.search ? sizeAndSum(search!) : old?.search,
  };
}

function sizeAndSum({ size, md5 }: CatalogAsset): InstalledFile {
  return { size, md5 };
}
