import type { CatalogAsset } from './catalog';
import type { MapDownloadJob } from './downloadJob';
import {
  type InstalledFile,
  type InstalledMaps,
  type InstalledRegion,
  installedRegion,
} from './installedMaps';
import { newTilesName } from './installFiles';

/** The record of installed maps once the job's files are in place. */
export function withInstalled(before: InstalledMaps, job: MapDownloadJob, activates: boolean): InstalledMaps {
  const id = job.region.region;
  return {
    ...before,
    common: job.common ?? before.common,
    regions: { ...before.regions, [id]: recordOf(job, installedRegion(before, id)) },
    active: activates ? id : before.active,
  };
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
