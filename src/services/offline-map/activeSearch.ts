import type { ByteSource } from '../../nav/mapmatch/graph/byteSource';
import { SearchIndex } from '../../nav/search/searchIndex';
import * as files from '../../platform/files';
import { activeSearchFile } from './activeFiles';
import type { InstalledMaps } from './installedMaps';
import { getMapPacks } from './mapPackStore';
import { fileHandleByteSource } from './roadGraphFile';

let open: { key: string; index: SearchIndex; close(): void } | null = null;
/** Not tried again until another release or region is active. */
let failedKey: string | null = null;
let isTidy = false;

/**
 * The search index of the active region, or null without one. It stays the same object until the region or its
 * release changes; then the old one is closed, so callers ask again each time and never keep it.
 */
export function activeSearchIndex(installed: InstalledMaps = getMapPacks().installed): SearchIndex | null {
  const active = activeSearchFile(installed);
  const key = active && `${active.region}:${active.md5}`;
  if (open && open.key === key) return open.index;
  open?.close();
  open = null;
  if (!active || !key || key === failedKey) return null;

  let source: ByteSource | null = null;
  try {
    source = fileHandleByteSource(active.file);
    open = { key, index: new SearchIndex(source), close: source.close };
  } catch (error) {
    source?.close();
    failedKey = key;
    console.warn(`search index ${active.region}: ${(error as Error).message}`);
    return null;
  }
  failedKey = null;
  removeEntranceFiles();
  return open.index;
}

/** Earlier versions kept the entrances of buildings in files of their own, which nothing reads any more. */
function removeEntranceFiles(): void {
  if (isTidy) return;
  isTidy = true;
  const folder = `${files.cacheUri}/entrances`;
  try {
    if (files.exists(folder)) files.remove(folder);
  } catch {
    // The system empties the cache folder sooner or later.
  }
}
