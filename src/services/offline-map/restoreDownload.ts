import { kvStore } from '../../platform/kvStore';
import { download, type MapDownload, type MapDownloadJob, readJob, trySaveJob } from './downloadJob';
import { moveIntoPlace } from './installFiles';

/** Takes up the download that the last run of the app left, paused. */
export function restoreDownload(): MapDownload | null {
  forgetOldFlag();
  const job = readJob();
  download.job = job;
  if (!job) return null;
  // Before anybody looks for the active region's files: some may stand between their two names.
  if (job.installing) finishMoves(job);
  if (job.checking) {
    if (!job.checkingInBackground) {
      download.endedCheck = job.checking;
      job.checkEnded = true;
    }
    delete job.checking;
    delete job.checkingInBackground;
    trySaveJob();
  }

  const { region, done, total, auto } = job;
  const shown: MapDownload = { region: region.region, phase: 'paused', bytes: done, total, auto };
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
