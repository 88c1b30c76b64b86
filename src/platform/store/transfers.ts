import { PlatformError } from '../errors';
import type { DownloadRequest, ReportProgress } from './receive';
import { pathOf, type Uri } from './syncFiles';

export interface TransferOptions {
  onProgress?: ReportProgress;
  /** The file's size in bytes, where it is known before. The answer is not read any further. */
  size?: number;
  /** Of the part that is there, as `onProgress` told it. Another one now is no end for this beginning. */
  version?: string;
}

export interface DownloadOptions extends TransferOptions {
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

/** Plain JSON; from it a later run of the app can go on. */
export interface ResumeRecord {
  url: string;
  fileUri: Uri;
  isFolder: false;
  /** A byte count in decimal text. */
  resumeData: string;
}

export interface Transfer {
  state: 'ready' | 'active' | 'paused' | 'done' | 'failed' | 'cancelled';
  /** Both give the file when it is complete, and null only after `pause` or `cancel`. */
  start(): Promise<Uri | null>;
  resume(): Promise<Uri | null>;
  pause(): void;
  cancel(): void;
  resumeRecord(): ResumeRecord;
}

interface Downloads {
  /** Fetches a file, which replaces the old one when it is complete. Null after an abort. */
  download(url: string, file: Uri, options?: DownloadOptions): Promise<Uri | null>;
  /** A large download that can be paused. What arrives is in the file at once. */
  transfer(url: string, file: Uri, options?: TransferOptions): Transfer;
  /** Goes on where another transfer stopped, maybe in an earlier run of the app. */
  transferFrom(record: ResumeRecord, options?: TransferOptions): Transfer;
}

/** Runs one request; false: aborted before the file was complete. */
type Receive = (
  request: DownloadRequest,
  onProgress: ReportProgress,
  signal: AbortSignal,
) => Promise<boolean>;

export function downloadsOver(receive: Receive, sizeOf: (uri: Uri) => number | null): Downloads {
  const transferFrom: Downloads['transferFrom'] = (record, options = {}) =>
    createTransfer(receive, sizeOf, record, options);
  return {
    async download(
      url,
      file,
      { headers = {}, onProgress = () => {}, signal = new AbortController().signal, size } = {},
    ) {
      const request = { url, path: pathOf(file), headers, from: null, size };
      return (await receive(request, onProgress, signal)) ? file : null;
    },
    transfer: (url, file, options) =>
      transferFrom({ url, fileUri: file, isFolder: false, resumeData: '0' }, options),
    transferFrom,
  };
}

function createTransfer(
  receive: Receive,
  sizeOf: (uri: Uri) => number | null,
  { url, fileUri, resumeData }: ResumeRecord,
  { onProgress = () => {}, size, version }: TransferOptions,
): Transfer {
  let running = new AbortController();

  const run = async (from: number): Promise<Uri | null> => {
    if (transfer.state === 'active') throw new PlatformError('failed', `the transfer is under way: ${url}`);
    const stop = new AbortController();
    running = stop;
    transfer.state = 'active';
    try {
      const complete = await receive(
        { url, path: pathOf(fileUri), headers: {}, from, size, version },
        onProgress,
        stop.signal,
      );
      if (!complete) return null;
      transfer.state = 'done';
      return fileUri;
    } catch (error) {
      if (running === stop) transfer.state = 'failed';
      throw error;
    }
  };

  const transfer: Transfer = {
    state: 'ready',
    start: () => run(0),
    async resume() {
      if (transfer.state !== 'ready') return run(sizeOf(fileUri) ?? 0);
      if (!/^\d+$/.test(resumeData)) {
        throw new PlatformError('resume', `unusable resume data: "${resumeData}"`);
      }
      return run(Number(resumeData));
    },
    pause() {
      if (transfer.state !== 'active') return;
      transfer.state = 'paused';
      running.abort();
    },
    cancel() {
      transfer.state = 'cancelled';
      running.abort();
    },
    resumeRecord: () => ({ url, fileUri, isFolder: false, resumeData: String(sizeOf(fileUri) ?? 0) }),
  };
  return transfer;
}
