import * as files from '../../platform/files';
import type { CatalogRegion } from './catalog';
import type { DownloadPlan, MapDownloadJob, MapJobFile } from './downloadJob';
import {
  COMMON,
  COMMON_STAGING,
  graphName,
  type InstalledMaps,
  installedRegion,
  PART,
  packFile,
  packNames,
  removeIfThere,
  searchName,
  tilesName,
} from './installedMaps';

/** Fails unless the file is exactly the one that the catalog promised. */
export async function verify(path: string, { size, md5, label }: MapJobFile): Promise<void> {
  const found = await files.info(packFile(path));
  if (found.size !== size) throw new Error(`${label}: ${found.size} bytes, expected ${size}`);
  if (found.md5 !== md5) throw new Error(`${label}: checksum mismatch`);
}

/** What has been downloaded, with the part of a large file that a pause or the app's end cut off. */
export function arrivedBytes({ done, files: wanted, index }: DownloadPlan): number {
  const next = wanted[index];
  return next ? done + Math.min(files.sizeOf(packFile(next.dest)) ?? 0, next.size) : done;
}

/**
 * Takes the job back to the file that failed its check: a power cut or the disk may have changed it since it came. False: it
 * has failed before, or some files have left their places.
 */
export function stepBack(job: MapDownloadJob): boolean {
  const { files: wanted, checked = 0, installing, steppedBack } = job;
  if (checked === wanted.length || installing || steppedBack) return false;
  removeIfThere(wanted[checked].dest);
  job.steppedBack = true;
  job.index = checked;
  job.done = wanted.slice(0, checked).reduce((sum, { size }) => sum + size, 0);
  delete job.checking;
  return true;
}

/** The tile file of a release. Each release has its own, so that the map can go on drawing from the old one. */
export function newTilesName({ region, md5 }: CatalogRegion): string {
  return `${region}.${md5.slice(0, 8)}.pmtiles`;
}

/** The files and folders of a download, each with its name on the way and its final one. */
function movesOf({ region, common, tiles, graph, search }: DownloadPlan): { from: string; to: string }[] {
  const id = region.region;
  return [
    { fetched: common !== null, from: COMMON_STAGING, to: COMMON },
    { fetched: tiles, from: tilesName(id) + PART, to: newTilesName(region) },
    { fetched: graph, from: graphName(id) + PART, to: graphName(id) },
    { fetched: search, from: searchName(id) + PART, to: searchName(id) },
  ].filter(({ fetched }) => fetched);
}

/** Roads and places are searched while the page waits, so a region's files are opened before anybody is told of them. */
export async function prepareFiles(plan: DownloadPlan): Promise<void> {
  const moves = movesOf(plan).filter(({ to }) => to !== COMMON);
  const arrived = moves.map(({ from, to }) => packFile(files.exists(packFile(from)) ? from : to));
  await Promise.all(arrived.map(files.prepare));
}

/** Gives verified files their final names. Cut short anywhere, it can run again and finishes the rest. */
export function moveIntoPlace(plan: DownloadPlan): void {
  for (const { from, to } of movesOf(plan)) {
    if (!files.exists(packFile(from))) continue;
    removeIfThere(to);
    files.rename(packFile(from), to);
  }
}

/** Files that are gone from their place on the way must be found whole in their final one. */
export async function verifyMoved(job: DownloadPlan): Promise<void> {
  for (const { from, to } of movesOf(job)) {
    if (files.exists(packFile(from))) continue;
    const moved = job.files.filter(({ dest }) => dest === from || dest.startsWith(`${from}/`));
    for (const file of moved) await verify(to + file.dest.slice(from.length), file);
  }
}

export function removeJobFiles(job: MapDownloadJob, installed: InstalledMaps): void {
  for (const { from } of movesOf(job)) removeIfThere(from);
  if (!job.installing) return;
  const id = job.region.region;
  removeOldTiles(id, installed);
  if (installedRegion(installed, id)) return;
  removeIfThere(graphName(id));
  removeIfThere(searchName(id));
  if (!installed.common) removeIfThere(COMMON);
}

/** Removes what earlier downloads left on their way. */
export function removeLeftovers(): void {
  for (const name of packNames()) {
    if (name === COMMON_STAGING || name.endsWith(PART)) removeIfThere(name);
  }
}

/** Removes the region's tile files that no record names. */
export function removeOldTiles(region: string, { regions }: InstalledMaps): void {
  const named = Object.entries(regions).map(([id, record]) => tilesName(id, record));
  for (const name of packNames()) {
    if (name.startsWith(`${region}.`) && name.endsWith('.pmtiles') && !named.includes(name)) {
      removeIfThere(name);
    }
  }
}
