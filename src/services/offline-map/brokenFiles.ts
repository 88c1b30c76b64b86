import * as files from '../../platform/files';
import {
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

/** Stands in the record for the checksum of a file that is no longer the one that was installed. */
const BROKEN = '';

const ARCHIVE_START = 'PMTiles';

/** Whether a file of the region in use must be fetched anew. */
export function hasBrokenFile(installed: InstalledMaps): boolean {
  const record = installedRegion(installed, installed.active);
  return record !== undefined && isBroken(record);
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

  /** The map draws nothing from tiles that are no archive, and nobody hears of it. */
  async lookAtTiles(): Promise<void> {
    const { installed } = this.packs.getMapPacks();
    const record = installedRegion(installed, installed.active);
    if (!record) return;
    const tiles = packFile(tilesName(record.region, record));
    const start = await files.readAsync(tiles, 0, ARCHIVE_START.length).catch(() => new ArrayBuffer(0));
    if (new TextDecoder().decode(start) !== ARCHIVE_START)
      this.lookAt({ region: record.region, md5: record.md5 });
  }

  /** For a file that could not be opened. */
  lookAt({ region, md5 = '' }: { region: string; md5?: string }): void {
    const record = installedRegion(this.packs.getMapPacks().installed, region);
    if (!record || isBroken(record) || record.refused?.includes(md5) || this.seen.has(region)) return;
    this.seen.add(region);
    this.check(region, record, md5).catch(error =>
      console.warn(`${region}: its files are not checked`, error),
    );
  }

  private async check(region: string, record: InstalledRegion, opened: string): Promise<void> {
    const { md5, graph, search, refused = [] } = record;
    const checked: InstalledRegion = {
      ...record,
      md5: md5 && (await sumNow(tilesName(region, record), md5)),
      graph: graph && (await withSumNow(graphName(region), graph)),
      search: search && (await withSumNow(searchName(region), search)),
    };
    const { installed } = this.packs.getMapPacks();
    // An update may have come meanwhile.
    if (installedRegion(installed, region) !== record) return;
    // The next start need not read all files again.
    if (!isBroken(checked)) checked.refused = [...refused, opened];
    const tiles = packFile(tilesName(region, record));
    if (checked.md5 === BROKEN && files.exists(tiles)) {
      // The map reads no file anew that it knows: only so does it see the one that comes in this one's place.
      checked.tiles = `${region}.broken.pmtiles`;
      files.rename(tiles, checked.tiles);
    }
    this.packs.saveWhenPossible({ ...installed, regions: { ...installed.regions, [region]: checked } });
  }
}

async function withSumNow(name: string, file: InstalledFile): Promise<InstalledFile> {
  return { ...file, md5: await sumNow(name, file.md5) };
}

async function sumNow(name: string, installed: string): Promise<string> {
  const { md5 } = await files.info(packFile(name));
  return md5 === installed ? installed : BROKEN;
}
