import { ask, call } from './store/client';
import { cacheUri, pathOf, syncFiles, type Uri } from './store/syncFiles';

export {
  cacheUri,
  documentsUri,
  type FileEntry,
  type FileReader,
  type FileWriter,
  pathOf,
  type Uri,
} from './store/syncFiles';

export const {
  exists,
  freeBytes,
  sizeOf,
  list,
  readText,
  writeText,
  makeFolder,
  remove,
  rename,
  copy,
  openRead,
  openAppend,
  openWrite,
} = syncFiles(call, {
  read: async (...all) => new Uint8Array(await ask('read', all)),
  write: (...all) => ask('write', all),
});

/** Size and MD5 in 32 lower-case hex digits; of a missing file 0 and "". */
export function info(uri: Uri): Promise<{ size: number; md5: string }> {
  return ask('info', [pathOf(uri)]);
}

/** Reads without holding up the page, for the map. */
export function readAsync(uri: Uri, offset: number, length: number): Promise<ArrayBuffer> {
  return ask('readAt', [pathOf(uri), offset, length]);
}

/** As `writeText`, for what may reach the disk a moment later: the page doesn't wait for it. */
export function writeTextAsync(uri: Uri, text: string): Promise<void> {
  return ask('writeFile', [pathOf(uri), new TextEncoder().encode(text)]);
}

/** A packaged asset, as `require` gives it, as a local file; null when there is none. */
export async function assetFile(asset: unknown): Promise<Uri | null> {
  // The bundler gives the asset's address, and that of a picture with its size.
  const address = (asset as { uri?: string } | null)?.uri ?? asset;
  if (typeof address !== 'string') return null;
  const folder = `${cacheUri}/assets`;
  const file = `${folder}/${encodeURIComponent(address.replaceAll('/', '_'))}`;
  if (exists(file)) return file;
  makeFolder(folder);
  const url = new URL(address, location.origin).href;
  await ask('receive', [{ url, path: pathOf(file), headers: {}, from: null }]);
  return file;
}
