import { kvStore } from '../../platform/kvStore';
import { type MapDownload, type MapDownloadJob, readJob, shownDownload, trySaveJob } from './downloadJob';
import { arrivedBytes, moveIntoPlace } from './installFiles';

/** The download that the last run of the app left, paused. */
export interface LeftDownload {
  job: MapDownloadJob;
  shown: MapDownload;
  /** The step in front that the app ended in, and maybe because of it. */
  endedCheck: string | null;
}

export function restoreDownload(): LeftDownload | null {
  forgetOldFlag();
  const job = readJob();
  if (!job) return null;
  // Before anybody looks for the active region's files: some may stand between their two names.
  if (job.installing) finishMoves(job);
  const { checking, checkingInBackground } = job;
  const endedCheck = checking && !checkingInBackground ? checking : null;
  if (endedCheck) job.checkEnded = true;
  if (checking) {
    delete job.checking;
    delete job.checkingInBackground;
    trySaveJob(job);
  }
  return { job, shown: shownAfterStart(job), endedCheck };
}

function shownAfterStart(job: MapDownloadJob): MapDownload {
  const shown = shownDownload(job, 'paused', arrivedBytes(job));
  if (job.checkEnded) return { ...shown, checkEnded: true };
  const interrupted = job.index === job.files.length || !job.pausedByDriver;
  return interrupted ? { ...shown, interrupted } : shown;
}

function finishMoves(job: MapDownloadJob): void {
  try {
    moveIntoPlace(job);
  } catch (error) {
    console.error('a map is only partly installed', error);
  }
}

/** Earlier versions kept the pause under a key of its own. */
function forgetOldFlag(): void {
  try {
    kvStore.setJson('map-download-paused', null);
  } catch (error) {
    console.warn('the old pause flag stays', error);
  }
}
