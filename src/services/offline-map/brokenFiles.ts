import * as files from '../../platform/files';
import { readActiveStyle } from './activeFiles';
import {
  COMMON,
  type CommonRelease,
  graphName,
  type InstalledFile,
  type InstalledMaps,
  type InstalledRegion,
  installedRegion,
  packFile,
  searchName,
  tilesName,
} from './installedMaps';
import type { MapPackStore } from './mapPackStore';
import { commonFingerprint } from './releases';

/** Stands in the record for the checksum of a file that is no longer the one that was installed. */
const BROKEN = '';

const ARCHIVE_START = 'PMTiles';

/** Whether a file of the region in use, or one that all regions share, must be fetched anew. */
export function hasBrokenFile(installed: InstalledMaps): boolean {
  const record = installedRegion(installed, installed.active);
  return record !== undefined && (isBroken(record) || installed.common?.fingerprint === BROKEN);
}

const isBroken = ({ md5, graph, search }: InstalledRegion) => [md5, graph?.md5, search?.md5].includes(BROKEN);

/**
 * Finds out which files of a region a power cut or a failing disk has changed. They stay in use, but lose their checksum in
 * the record: so they differ from the server's, and come anew with the next update.
 */
export class BrokenFiles {
  /** One look at a region is enough for a run of the app: it reads all of its files. */
  private readonly seen = new Set<string>();

  constructor(private readonly packs: MapPackStore) {}

  /** For the start: the map draws nothing from tiles that are no archive or without a style, and nobody hears of it. */
  async lookAtMap(): Promise<void> {
    const { installed } = this.packs.getMapPacks();
    const record = installedRegion(installed, installed.active);
    if (!record) return;
    const { region, md5, size, graph, search } = record;
    const tiles = tilesName(region, record);
    const looks: [md5: string | undefined, isWhole: boolean][] = [
      [md5, (await isArchive(tiles)) && (await hasEnd(tiles, size))],
      [graph?.md5, !graph || (await hasEnd(graphName(region), graph.size))],
      [search?.md5, !search || (await hasEnd(searchName(region), search.size))],
      [installed.common?.fingerprint, isStyleReadable(installed)],
    ];
    for (const [sum, isWhole] of looks) if (!isWhole) this.lookAt({ region, md5: sum });
  }

  /** For a map that could not draw something. */
  readonly lookAtTiles = (): void => {
    const { installed } = this.packs.getMapPacks();
    const record = installedRegion(installed, installed.active);
    if (record) this.lookAt(record);
  };

  /** For a file that could not be read. */
  lookAt({ region, md5 = BROKEN }: { region: string; md5?: string }): void {
    const record = installedRegion(this.packs.getMapPacks().installed, region);
    if (!record || md5 === BROKEN || record.refused?.includes(md5) || this.seen.has(region)) return;
    this.seen.add(region);
    this.check(record, md5).catch(error => console.warn(`${region}: its files are not checked`, error));
  }

  /**
   * Reads all files of the region in use. Damage in the midst of one may show only as roads, houses or cameras that are
   * missing.
   */
  async checkAll(): Promise<void> {
    const { installed } = this.packs.getMapPacks();
    const record = installedRegion(installed, installed.active);
    if (record) await this.check(record);
  }

  private async check(record: InstalledRegion, unreadable?: string): Promise<void> {
    const { region, md5, graph, search, refused = [] } = record;
    const { common } = this.packs.getMapPacks().installed;
    const checked: InstalledRegion = {
      ...record,
      md5: md5 && (await sumNow(tilesName(region, record), md5)),
      graph: graph && (await withSumNow(graphName(region), graph)),
      search: search && (await withSumNow(searchName(region), search)),
    };
    const checkedCommon = common && (await commonNow(common));
    const { installed } = this.packs.getMapPacks();
    // An update may have come meanwhile.
    if (installedRegion(installed, region) !== record || installed.common !== common) return;
    const isWhole = !isBroken(checked) && checkedCommon === common;
    // The next start need not read all files again.
    if (isWhole && unreadable !== undefined) checked.refused = [...refused, unreadable];
    if (JSON.stringify([checked, checkedCommon]) === JSON.stringify([record, common])) return;
    const regions = { ...installed.regions, [region]: checked };
    const next = { ...installed, common: checkedCommon, regions };
    const name = tilesName(region, record);
    if (checked.md5 === BROKEN && md5 !== BROKEN && files.exists(packFile(name))) {
      // The map reads no file anew that it knows: only so does it see the one that comes in this one's place.
      checked.tiles = `${region}.broken.pmtiles`;
      this.saveRenamed(next, name, checked.tiles);
    } else this.packs.saveWhenPossible(next);
  }

  /** Both or neither: the next start looks for the map where the record says. */
  private saveRenamed(installed: InstalledMaps, from: string, to: string): void {
    files.rename(packFile(from), to);
    try {
      this.packs.saveInstalled(installed);
    } catch (error) {
      files.rename(packFile(to), from);
      throw error;
    }
  }
}

async function withSumNow(name: string, file: InstalledFile): Promise<InstalledFile> {
  return { ...file, md5: await sumNow(name, file.md5) };
}

async function sumNow(name: string, installed: string): Promise<string> {
  const isWhole = installed !== BROKEN && (await files.info(packFile(name))).md5 === installed;
  return isWhole ? installed : BROKEN;
}

/** The record keeps one fingerprint for all common files. */
async function commonNow(common: CommonRelease): Promise<CommonRelease> {
  if (!common.fingerprint) return common;
  const found: { path: string; md5: string }[] = [];
  for (const path of pathsIn(COMMON))
    found.push({ path, md5: (await files.info(packFile(`${COMMON}/${path}`))).md5 });
  return commonFingerprint({ common: found }) === common.fingerprint
    ? common
    : { ...common, fingerprint: BROKEN };
}

function pathsIn(folder: string): string[] {
  if (!files.exists(packFile(folder))) return [];
  return files
    .list(packFile(folder))
    .flatMap(({ name, isFolder }) =>
      isFolder ? pathsIn(`${folder}/${name}`).map(path => `${name}/${path}`) : [name],
    );
}

async function isArchive(name: string): Promise<boolean> {
  return new TextDecoder().decode(await bytesOf(name, 0, ARCHIVE_START.length)) === ARCHIVE_START;
}

/** A file that was cut off may still be listed with its whole length. */
async function hasEnd(name: string, size: number): Promise<boolean> {
  return size === 0 || (await bytesOf(name, size - 1, 1)).byteLength === 1;
}

const bytesOf = (name: string, offset: number, length: number) =>
  files.readAsync(packFile(name), offset, length).catch(() => new ArrayBuffer(0));

function isStyleReadable(installed: InstalledMaps): boolean {
  try {
    readActiveStyle(installed);
    return true;
  } catch {
    return false;
  }
}
