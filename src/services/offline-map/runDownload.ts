import { getAppState } from '../../platform/appState';
import { nowMs } from '../../platform/clock';
import * as downloads from '../../platform/downloads';
import * as files from '../../platform/files';
import {
  download,
  type MapDownload,
  type MapDownloadJob,
  type MapJobFile,
  saveJob,
  trySaveJob,
} from './downloadJob';
import { isSmall, smallFilesAhead, waitsForWifi } from './downloadRules';
import { install } from './install';
import { packFile } from './installedMaps';
import { installGate } from './installedRegions';
import { verify, verifyMoved } from './installFiles';
import { getMapPacks, setMapPacks } from './mapPackStore';

const ATTEMPTS = 3;
/** Lets the screen draw between two steps. */
const DRAWING_MS = 50;

/** "lost": another run has the job, or nobody. Failures are thrown. */
export type RunEnd = 'installed' | 'paused' | 'lost';

interface Run {
  job: MapDownloadJob;
  /** To be asked after every wait, before the job is touched. */
  isLost(): boolean;
}

let noteStep: (text: string) => void = () => {};

/** Receives a line for every step of a download. */
export function onMapDownloadStep(reporter: (text: string) => void): void {
  noteStep = reporter;
}

/** Takes the job from where it stands to the installed region, or to a pause. */
export async function runDownload(generation: number): Promise<RunEnd> {
  const { job } = download;
  if (!job) return 'lost';
  const run: Run = { job, isLost: () => download.generation !== generation };
  download.pauseWish = null;
  setMapPacks({ downloadError: null, downloadErrorKind: null });
  saveJob();

  const fetched = await fetchFiles(run);
  if (fetched !== 'fetched') return fetched;
  await verifyFiles(run);
  if (run.isLost()) return 'lost';
  if (job.auto && !installGate().allowed()) {
    showDownload('waiting', job.total);
    await gateOpens(run);
    if (run.isLost()) return 'lost';
  }

  job.installing = true;
  markStep(job, 'install');
  await verifyMoved(job);
  if (run.isLost()) return 'lost';
  install(job);
  noteStep(`installed ${job.region.region}`);
  download.job = null;
  trySaveJob();
  setMapPacks({ download: null });
  return 'installed';
}

export function showDownload(phase: MapDownload['phase'], bytes: number, interrupted = false): void {
  const { job, network } = download;
  if (!job) return;
  const { region, total, auto } = job;
  const shown: MapDownload = { region: region.region, phase, bytes, total, auto };
  if (interrupted) shown.interrupted = true;
  if (interrupted && waitsForWifi(job, network)) shown.wifi = true;
  setMapPacks({ download: shown });
}

async function fetchFiles(run: Run): Promise<'fetched' | 'paused' | 'lost'> {
  const { job, isLost } = run;
  while (job.index < job.files.length) {
    if (download.pauseWish) return pause(job.done);
    const group = smallFilesAhead(job);
    const complete = group.length > 0 ? await fetchTogether(run, group) : await fetchLarge(job);
    if (isLost()) return 'lost';
    if (!complete) {
      job.resume = download.transfer?.resumeRecord();
      saveJob();
      return pause(getMapPacks().download?.bytes ?? job.done);
    }
    download.transfer = null;
    delete job.resume;
    const end = job.index + (group.length || 1);
    for (; job.index < end; job.index++) job.done += job.files[job.index].size;
    saveJob();
    if (group.length > 0 && download.pauseWish) return pause(job.done);
  }
  return 'fetched';
}

function pause(bytes: number): 'paused' {
  showDownload('paused', bytes, download.pauseWish === 'network');
  return 'paused';
}

async function fetchTogether({ job, isLost }: Run, group: MapJobFile[]): Promise<true> {
  const abort = new AbortController();
  download.smallFiles = abort;
  let bytes = job.done;
  const all = group.map(async file => {
    await fetchSmall(file, abort.signal);
    if (abort.signal.aborted || isLost()) return;
    bytes += file.size;
    showDownload('downloading', bytes);
  });
  try {
    await Promise.all(all);
    return true;
  } catch (error) {
    // None may arrive later, when another download uses the same names.
    abort.abort();
    await Promise.allSettled(all);
    throw error;
  }
}

async function fetchSmall({ url, dest }: MapJobFile, signal: AbortSignal): Promise<void> {
  const file = packFile(dest);
  makeFolderOf(file);
  for (let attempt = 1; ; attempt++) {
    try {
      await downloads.download(url, file, { signal });
      return;
    } catch (error) {
      if (attempt === ATTEMPTS || signal.aborted) throw error;
    }
  }
}

/** False: it was paused. */
async function fetchLarge(job: MapDownloadJob): Promise<boolean> {
  const { index } = job;
  const { url, dest, size } = job.files[index];
  const file = packFile(dest);
  const have = files.sizeOf(file) ?? 0;
  // The last byte came right before a pause or the app's end.
  if (have === size) return true;

  showDownload('downloading', Math.max(job.done, getMapPacks().download?.bytes ?? 0));
  const onProgress = (bytes: number) => {
    const isShown = download.job === job && job.index === index;
    if (isShown && getMapPacks().download?.phase === 'downloading') {
      showDownload('downloading', job.done + bytes);
    }
  };
  const fromPart = { url, fileUri: file, isFolder: false, resumeData: String(have) } as const;
  const record = job.resume ?? (have > 0 && have < size ? fromPart : null);
  if (!download.transfer && !record) {
    makeFolderOf(file);
    download.transfer = downloads.transfer(url, file, onProgress);
    return (await download.transfer.start()) !== null;
  }
  download.transfer ??= downloads.transferFrom(record!, onProgress);
  return (await download.transfer.resume()) !== null;
}

async function verifyFiles({ job, isLost }: Run): Promise<void> {
  showDownload('verifying', job.total);
  await drawing();
  for (let i = job.checked ?? 0; i < job.files.length && !isLost(); i++) {
    const file = job.files[i];
    const step = isSmall(file) ? 'small files' : file.label;
    if (job.checking !== step) markStep(job, step, `${file.size} bytes`);
    const start = nowMs();
    await verify(file.dest, file);
    if (isLost()) return;
    job.checked = i + 1;
    if (isSmall(file)) continue;
    saveJob();
    noteStep(`checked ${file.label} in ${Math.round(nowMs() - start)} ms`);
    await drawing();
  }
  if (isLost()) return;
  delete job.checking;
  saveJob();
}

/** Saved first: should the app end now, the next start knows in which step. */
function markStep(job: MapDownloadJob, step: string, detail?: string): void {
  const inBackground = getAppState() !== 'active';
  job.checking = step;
  job.checkingInBackground = inBackground;
  saveJob();
  noteStep(`${step}${detail ? `: ${detail}` : ''}${inBackground ? ' (in the background)' : ''}`);
}

function gateOpens({ isLost }: Run): Promise<void> {
  const gate = installGate();
  return new Promise(resolve => {
    const unsubscribe = gate.subscribe(() => {
      if (!isLost() && !gate.allowed()) return;
      unsubscribe();
      resolve();
    });
  });
}

const drawing = () => new Promise<void>(resolve => setTimeout(resolve, DRAWING_MS));

const makeFolderOf = (file: string) => files.makeFolder(file.slice(0, file.lastIndexOf('/')));
