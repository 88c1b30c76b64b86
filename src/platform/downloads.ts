import { sizeOf } from './files';
import { ask } from './store/client';
import { keepForGood } from './store/lasting';
import { downloadsOver } from './store/transfers';

export type { DownloadOptions, ResumeRecord, Transfer } from './store/transfers';

export const { download, transfer, transferFrom } = downloadsOver((request, onProgress, signal) => {
  // Large files are maps: a good moment to ask.
  if (request.from !== null) void keepForGood();
  // In the worker a relative address would mean another place.
  const url = new URL(request.url, location.origin).href;
  return ask('receive', [{ ...request, url }], { onProgress, signal });
}, sizeOf);
