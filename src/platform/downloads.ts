import { sizeOf } from './files';
import { ask } from './store/client';
import { downloadsOver } from './store/transfers';

export type { DownloadOptions, ResumeRecord, Transfer } from './store/transfers';

export const { download, transfer, transferFrom } = downloadsOver((request, onProgress, signal) => {
  if (request.from !== null) keepForGood();
  // In the worker a relative address would mean another place.
  const url = new URL(request.url, location.origin).href;
  return ask('receive', [{ ...request, url }], { onProgress, signal });
}, sizeOf);

/** Large files are maps: from the first one on the browser must not clear the app's data to make room. */
function keepForGood(): void {
  navigator.storage.persist().catch(error => console.warn('the browser may clear the maps', error));
}
