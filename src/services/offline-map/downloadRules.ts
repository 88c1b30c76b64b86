import { PlatformError, type PlatformErrorKind } from '../../platform/errors';
import type { MapDownloadJob, MapJobFile } from './downloadJob';
import type { DownloadNetworkKind } from './downloadNetwork';

/** Smaller files are fetched side by side, larger ones alone and resumable. */
const SMALL_BYTES = 4_000_000;
const MOST_TOGETHER = 6;
/** Left on the device for trips and everything else. */
const SPARE_BYTES = 300_000_000;
/** The server no longer has the file that the catalog names. Any other answer may be a better one in a minute. */
const GONE = [404, 410];
/** Object stores answer so for a file that is gone, and others for a while when they won't serve somebody. */
const REFUSED = [400, 403];
const LASTING: PlatformErrorKind[] = ['space', 'resume', 'changed'];

export const isSmall = ({ size }: MapJobFile) => size < SMALL_BYTES;

export const isFetched = ({ index, files }: MapDownloadJob) => index === files.length;

export const neededBytes = (total: number) => total + SPARE_BYTES;

/** The small files that come next. */
export function smallFilesAhead({ files, index }: MapDownloadJob): MapJobFile[] {
  const ahead = files.slice(index, index + MOST_TOGETHER);
  const large = ahead.findIndex(file => !isSmall(file));
  return large === -1 ? ahead : ahead.slice(0, large);
}

export function mayTransfer(job: MapDownloadJob, network: DownloadNetworkKind | null): boolean {
  if (isFetched(job)) return true;
  if (network === 'none') return false;
  return network === 'unmetered' || !job.auto || job.anyNetwork === true;
}

/** A network is there, but this download waits for one that costs nothing. */
export function waitsForWifi(job: MapDownloadJob, network: DownloadNetworkKind | null): boolean {
  return network === 'metered' && !mayTransfer(job, network);
}

/** Whether trying again later may help. */
export function isPassing(error: unknown, job: MapDownloadJob): boolean {
  if (isFetched(job)) return false;
  if (!(error instanceof PlatformError)) return true;
  const { kind, status = 0 } = error;
  return kind === 'http' ? !GONE.includes(status) : !LASTING.includes(kind);
}

/** Whether a failure that may pass may as well mean that the file is gone. Only the catalog tells. */
export function mayBeGone(error: unknown): boolean {
  if (!(error instanceof PlatformError)) return false;
  // A page answered: so does a network that wants a log-in first.
  return error.kind === 'missing' || REFUSED.includes(error.status ?? 0);
}
