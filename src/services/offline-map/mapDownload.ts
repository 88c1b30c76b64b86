import { getAppState, onAppState } from '../../platform/appState';
import { PlatformError, type Unsubscribe } from '../../platform/errors';
import * as files from '../../platform/files';
import { download, type MapDownload, type MapDownloadJob, trySaveJob } from './downloadJob';
import type { DownloadNetworkKind } from './downloadNetwork';
import { isPassing, mayTransfer, neededBytes, retryDelayMs } from './downloadRules';
import { packFile } from './installedMaps';
import { removeJobFiles, removeLeftovers } from './installFiles';
import { getMapPacks, setMapPacks, whenMapPacksBuilt } from './mapPackStore';
import { planJob } from './planDownload';
import { runDownload, showDownload } from './runDownload';

export interface DownloadNetworkSource {
  current(): Promise<DownloadNetworkKind>;
  subscribe(listener: (kind: DownloadNetworkKind) => void): Unsubscribe;
}

export interface FailedDownload {
  region: string;
  /** The label of the file that failed, or "verify" when all were downloaded. */
  file: string;
  index: number;
  files: number;
}

type FailureReporter = (error: Error, details: FailedDownload) => void;

let reportFailure: FailureReporter = () => {};
let networkSource: DownloadNetworkSource | null = null;
let leaveNetworkSource: Unsubscribe = () => {};
let retryTimer: ReturnType<typeof setTimeout> | undefined;
/** Automatic ones since the last run without a failure. */
let retries = 0;

/** Brings a region of the loaded catalog, or what is new of it. Does nothing while there is another download. */
export async function downloadRegion(region: string, { auto = false } = {}): Promise<void> {
  const { catalog, download: other } = getMapPacks();
  const entry = catalog?.regions.find(offered => offered.region === region);
  if (!catalog || !entry || other) return;
  download.generation += 1;
  const plan = planJob(catalog, entry);
  if (plan.files.length === 0) return;

  removeLeftovers();
  const needed = neededBytes(plan.total);
  if (files.freeBytes() < needed) {
    const downloadError = `Not enough free space: ${Math.ceil(needed / 1e6)} MB needed`;
    setMapPacks({ downloadError, downloadErrorKind: 'space' });
    return;
  }
  download.job = { ...plan, auto };
  showDownload('downloading', 0);
  await runGuarded();
}

/** The driver pauses. Small files that are under way arrive first. */
export function pauseDownload(): void {
  const { job, shown } = underWay();
  if (!job || shown?.phase !== 'downloading') return;
  job.pausedByDriver = true;
  pauseTransfer('driver');
}

export async function resumeDownload({ byDriver = true } = {}): Promise<void> {
  const { job, shown } = underWay();
  if (!job || shown?.phase !== 'paused') return;
  clearTimeout(retryTimer);
  delete job.pausedByDriver;
  delete job.checkEnded;
  if (byDriver && job.auto) job.anyNetwork = true;
  showDownload('downloading', shown.bytes);
  download.generation += 1;
  await runGuarded();
}

/** Ends the download and deletes what it fetched. */
export function cancelDownload(): void {
  underWay();
  clearTimeout(retryTimer);
  download.generation += 1;
  download.transfer?.cancel();
  download.smallFiles?.abort();
  discard();
}

/** The download follows this network from now on. */
export function setDownloadNetwork(source: DownloadNetworkSource): void {
  leaveNetworkSource();
  networkSource = source;
  leaveNetworkSource = source.subscribe(takeNetwork);
  source.current().then(takeNetwork, () => {});
}

/** Receives every failure, and at once a check during which the app ended. */
export function onMapDownloadFailed(reporter: FailureReporter): void {
  reportFailure = reporter;
  const { job } = underWay();
  const { endedCheck } = download;
  if (job && endedCheck) {
    report(new Error(`The app ended while checking the map: ${endedCheck}`), job, endedCheck);
  }
  download.endedCheck = null;
}

/** The state comes first: its first reading takes up what the last run of the app left. */
function underWay(): { job: MapDownloadJob | null; shown: MapDownload | null } {
  const { download: shown } = getMapPacks();
  return { job: download.job, shown };
}

async function runGuarded(): Promise<void> {
  const { generation } = download;
  try {
    const end = await runDownload(generation);
    if (end === 'lost') return;
    retries = 0;
    // The network may have come back while the last files were still arriving.
    if (download.pauseWish === 'network') followNetwork();
  } catch (error) {
    if (download.generation === generation && download.job) fail(error as Error, download.job);
  }
}

function fail(error: Error, job: MapDownloadJob): void {
  const file = job.files[job.index];
  if (!isPassing(error, job)) {
    report(error, job, file?.label ?? 'verify');
    discard(error);
    return;
  }
  if (retries === 0) report(error, job, file.label);
  download.transfer = null;
  delete job.resume;
  trySaveJob();
  const arrived = Math.min(files.sizeOf(packFile(file.dest)) ?? 0, file.size);
  // The driver's wish to pause holds, whatever ended the run.
  const interrupted = download.pauseWish !== 'driver';
  showDownload('paused', job.done + arrived, interrupted);
  if (interrupted) scheduleRetry();
}

function report(error: Error, { region, index, files }: MapDownloadJob, file: string): void {
  reportFailure(error, { region: region.region, file, index, files: files.length });
}

/** Forgets the job first: a job whose files are gone would only fail at the next start. */
function discard(error?: Error): void {
  const { job } = download;
  download.transfer = null;
  download.job = null;
  trySaveJob();
  try {
    if (job) removeJobFiles(job, getMapPacks().installed);
  } catch (problem) {
    // The next download removes them.
    console.warn('parts of a map stay on the disk', problem);
  }
  setMapPacks({
    download: null,
    downloadError: error?.message ?? null,
    downloadErrorKind: error ? (error instanceof PlatformError ? error.kind : 'failed') : null,
  });
}

/** Out of the foreground nothing is tried again; the return to it takes over. */
function scheduleRetry(): void {
  clearTimeout(retryTimer);
  const delay = retryDelayMs(retries);
  if (delay === undefined || getAppState() !== 'active') return;
  retryTimer = setTimeout(() => {
    retries += 1;
    const { job, shown } = underWay();
    if (job && shown?.interrupted && mayTransfer(job, download.network)) {
      void resumeDownload({ byDriver: false });
    }
  }, delay);
}

function takeNetwork(kind: DownloadNetworkKind): void {
  download.network = kind;
  followNetwork();
}

/** Pauses without a fitting network and goes on with one. What the driver paused stays paused. */
function followNetwork(): void {
  const { job, shown } = underWay();
  if (!job || !shown) return;
  const allowed = mayTransfer(job, download.network);
  if (shown.phase === 'downloading' && !allowed) pauseTransfer('network');
  if (shown.phase !== 'paused' || !shown.interrupted) return;
  if (allowed && getAppState() === 'active') {
    retries = 0;
    void resumeDownload({ byDriver: false });
  } else showDownload('paused', shown.bytes, true);
}

function pauseTransfer(by: 'driver' | 'network'): void {
  if (download.pauseWish !== 'driver') download.pauseWish = by;
  if (download.transfer?.state === 'active') download.transfer.pause();
}

function followForeground(isInFront: boolean): void {
  const { job } = download;
  if (!isInFront) {
    if (!job?.checking || job.checkingInBackground) return;
    job.checkingInBackground = true;
    trySaveJob();
  } else if (getMapPacks().download) {
    const asked = networkSource?.current().then(takeNetwork, followNetwork);
    if (!asked) followNetwork();
  }
}

onAppState(state => followForeground(state === 'active'));
whenMapPacksBuilt(() => {
  if (getMapPacks().download?.interrupted) scheduleRetry();
});
