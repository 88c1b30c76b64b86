import type { ByteSource } from '../../nav/mapmatch/graph/byteSource';
import { SearchIndex } from '../../nav/search/searchIndex';
import * as files from '../../platform/files';
import { type ActiveFile, activeSearchFile } from './activeFiles';
import type { BrokenFiles } from './brokenFiles';
import { HeldRelease } from './heldRelease';
import type { MapPackStore } from './mapPackStore';
import { fileHandleByteSource } from './roadGraphFile';

export class ActiveSearch {
  private readonly held = new HeldRelease<OpenIndex>(({ close }) => close());

  constructor(
    private readonly packs: MapPackStore,
    private readonly broken: BrokenFiles,
  ) {}

  /**
   * The search index of the active region, or null without one. It stays the same object until the region or its
   * release changes; then the old one is closed, so callers ask again each time and never keep it.
   */
  readonly activeSearchIndex = (installed = this.packs.getMapPacks().installed): SearchIndex | null =>
    this.held.of(activeSearchFile(installed), file => {
      const open = openIndex(file);
      if (!open) this.broken.lookAt(file);
      return open;
    })?.index ?? null;
}

interface OpenIndex {
  index: SearchIndex;
  close(): void;
}

function openIndex({ region, file }: ActiveFile): OpenIndex | null {
  let source: ByteSource | null = null;
  try {
    source = fileHandleByteSource(file);
    const index = new SearchIndex(source);
    removeEntranceFiles();
    return { index, close: source.close };
  } catch (error) {
    source?.close();
    console.warn(`search index ${region}: ${(error as Error).message}`);
    return null;
  }
}

/** Earlier versions kept the entrances of buildings in files of their own, which nothing reads any more. */
function removeEntranceFiles(): void {
  const folder = `${files.cacheUri}/entrances`;
  try {
    if (files.exists(folder)) files.remove(folder);
  } catch {
    // The system empties the cache folder sooner or later.
  }
}
