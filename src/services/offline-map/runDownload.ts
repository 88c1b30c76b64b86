import { getAppState } from '../../platform/appState';
import { nowMs } from '../../platform/clock';
import * as downloads from '../../platform/downloads';
import * as files from '../../platform/files';
import {
  type MapDownload,
  type MapDownloadJob,
  type MapJobFile,
  saveJob,
  shownDownload,
  trySaveJob,
} from './downloadJob';
import { isSmall, smallFilesAhead } from './downloadRules';
import { packFile } from './installedMaps';
import type { InstalledRegions } from './installedRegions';
import { prepareFiles, verify, verifyMoved } from './installFiles';
import type { MapPackStore } from './mapPackStore';

const ATTEMPTS = 3;
/** Lets the screen draw between two steps. */
const DRAWING_MS = 50;

/** Takes the job from where it stands to the installed region, or to a pause. */
export class DownloadRun {
  private transfer: downloads.Transfer | null = null;
  /** Ends the small files that are under way. */
  private smallFiles: AbortController | null = null;
  private wish: 'driver' | 'network' | null = null;
  /** To be asked after every wait, before the job is touched. */
  private isCancelled = false;

  constructor(
    private readonly job: MapDownloadJob,
    private readonly packs: MapPackStore,
    private readonly regions: InstalledRegions,
    private readonly noteStep: (text: string) => void,
  ) {}

  /** True: the region is installed. False: it was paused or cancelled. Failures are thrown. */
  async toEnd(): Promise<boolean> {
    const { job, regions } = this;
    this.packs.showDownload({ downloadError: null, downloadErrorKind: null });
    saveJob(job);
    if (!(await this.fetchFiles())) return false;
    await this.verifyFiles();
    if (this.isCancelled) return false;
    if (job.auto && !regions.installGate.allowed()) {
      this.show('waiting', job.total);
      await this.gateOpens();
      if (this.isCancelled) return false;
    }

    job.installing = true;
    this.markStep('install');
    await verifyMoved(job);
    await prepareFiles(job);
    if (this.isCancelled) return false;
    regions.install(job);
    this.noteStep(`installed ${job.region.region}`);
    return true;
  }

  /** Who asked for a pause. The driver's wish stands, whatever the network does. */
  get pauseWish(): 'driver' | 'network' | null {
    return this.wish;
  }

  /** Small files that are under way arrive first. */
  pause(by: 'driver' | 'network'): void {
    if (this.wish !== 'driver') this.wish = by;
    this.transfer?.pause();
  }

  cancel(): void {
    this.isCancelled = true;
    this.transfer?.cancel();
    this.smallFiles?.abort();
  }

  /** The app is no longer in front. */
  leaveFront(): void {
    const { job } = this;
    if (!job.checking || job.checkingInBackground) return;
    job.checkingInBackground = true;
    trySaveJob(job);
  }

  private show(phase: MapDownload['phase'], bytes: number): void {
    this.packs.showDownload({ download: shownDownload(this.job, phase, bytes) });
  }

  /** False: paused or cancelled. */
  private async fetchFiles(): Promise<boolean> {
    const { job } = this;
    while (job.index < job.files.length) {
      if (this.wish) return false;
      const group = smallFilesAhead(job);
      const isComplete = group.length > 0 ? await this.fetchTogether(group) : await this.fetchLarge();
      if (this.isCancelled) return false;
      job.resume = isComplete ? undefined : this.transfer?.resumeRecord();
      if (isComplete) delete job.version;
      if (isComplete) {
        const end = job.index + (group.length || 1);
        for (; job.index < end; job.index++) job.done += job.files[job.index].size;
      }
      saveJob(job);
      if (!isComplete || (group.length > 0 && this.wish)) return false;
    }
    return true;
  }

  private async fetchTogether(group: MapJobFile[]): Promise<true> {
    const abort = new AbortController();
    this.smallFiles = abort;
    let bytes = this.job.done;
    const all = group.map(async file => {
      await fetchSmall(file, abort.signal);
      if (abort.signal.aborted) return;
      bytes += file.size;
      this.show('downloading', bytes);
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

  /** False: it was paused. */
  private async fetchLarge(): Promise<boolean> {
    const { job, packs } = this;
    const { index, resume } = job;
    const { url, dest, size } = job.files[index];
    const file = packFile(dest);
    const have = files.sizeOf(file) ?? 0;
    // The last byte came right before a pause or the app's end.
    if (have === size) return true;

    this.show('downloading', Math.max(job.done, packs.getMapPacks().download?.bytes ?? 0));
    const onProgress = (bytes: number, version?: string) => {
      if (this.isCancelled || job.index !== index) return;
      if (job.version !== version) {
        job.version = version;
        trySaveJob(job);
      }
      if (packs.getMapPacks().download?.phase === 'downloading') {
        this.show('downloading', job.done + bytes);
      }
    };
    // Should this transfer fail, the next one goes by what has arrived.
    delete job.resume;
    const fromPart = { url, fileUri: file, isFolder: false, resumeData: String(have) } as const;
    // A phone that lost its power may have lost the last bytes too.
    const isCut = Number(resume?.resumeData) > have;
    const record = (!isCut && resume) || (have > 0 && have < size ? fromPart : null);
    const options = { onProgress, size, version: job.version };
    if (!record) makeFolderOf(file);
    this.transfer = record ? downloads.transferFrom(record, options) : downloads.transfer(url, file, options);
    return (await (record ? this.transfer.resume() : this.transfer.start())) !== null;
  }

  private async verifyFiles(): Promise<void> {
    const { job } = this;
    this.show('verifying', job.total);
    await drawing();
    for (let i = job.checked ?? 0; i < job.files.length && !this.isCancelled; i++) {
      const file = job.files[i];
      const step = isSmall(file) ? 'small files' : file.label;
      if (job.checking !== step) this.markStep(step, `${file.size} bytes`);
      const start = nowMs();
      await verify(file.dest, file);
      if (this.isCancelled) return;
      job.checked = i + 1;
      if (isSmall(file)) continue;
      saveJob(job);
      this.noteStep(`checked ${file.label} in ${Math.round(nowMs() - start)} ms`);
      await drawing();
    }
    if (this.isCancelled) return;
    delete job.checking;
    saveJob(job);
  }

  /** Saved first: should the app end now, the next start knows in which step. */
  private markStep(step: string, detail?: string): void {
    const { job } = this;
    const inBackground = getAppState() !== 'active';
    job.checking = step;
    job.checkingInBackground = inBackground;
    saveJob(job);
    this.noteStep(`${step}${detail ? `: ${detail}` : ''}${inBackground ? ' (in the background)' : ''}`);
  }

  private gateOpens(): Promise<void> {
    const gate = this.regions.installGate;
    return new Promise(resolve => {
      const unsubscribe = gate.subscribe(() => {
        if (!this.isCancelled && !gate.allowed()) return;
        unsubscribe();
        resolve();
      });
    });
  }
}

async function fetchSmall({ url, dest, size }: MapJobFile, signal: AbortSignal): Promise<void> {
  const file = packFile(dest);
  makeFolderOf(file);
  for (let attempt = 1; ; attempt++) {
    try {
      await downloads.download(url, file, { signal, size });
      return;
    } catch (error) {
      if (attempt === ATTEMPTS || signal.aborted) throw error;
    }
  }
}

const drawing = () => new Promise<void>(resolve => setTimeout(resolve, DRAWING_MS));

const makeFolderOf = (file: string) => files.makeFolder(file.slice(0, file.lastIndexOf('/')));
