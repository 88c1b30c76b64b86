import { getAppState, onAppState } from '../../platform/appState';
import type { Unsubscribe } from '../../platform/emitter';
import { PlatformError, type PlatformErrorKind } from '../../platform/errors';
import * as files from '../../platform/files';
import { type DownloadPlan, type MapDownloadJob, shownDownload, trySaveJob } from './downloadJob';
import type { DownloadNetworkKind } from './downloadNetwork';
import { DownloadRetries } from './downloadRetries';
import { isFetched, isPassing, mayBeGone, mayTransfer, neededBytes, waitsForWifi } from './downloadRules';
import type { InstalledRegions } from './installedRegions';
import { arrivedBytes, removeJobFiles, removeLeftovers, stepBack } from './installFiles';
import type { MapPackStore } from './mapPackStore';
import { planJob } from './planDownload';
import type { LeftDownload } from './restoreDownload';
import { DownloadRun } from './runDownload';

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

/** The one map download: starts its runs, and ends them as the driver, the network and the app's state want it. */
export class MapDownloads {
  private job: MapDownloadJob | null;
  /** Null while the job is paused. Whoever finds another one after a wait has lost the job. */
  private run: DownloadRun | null = null;
  /** The step that the last run of the app ended in, until it is reported. */
  private endedCheck: string | null;
  /** Null until the first report. */
  private network: DownloadNetworkKind | null = null;
  private networkSource: DownloadNetworkSource | null = null;
  private leaveNetworkSource: Unsubscribe = () => {};
  private readonly leaveAppState: Unsubscribe;
  private readonly retries = new DownloadRetries();
  /** The last run ended since the server could not give a file, while the connection was good. */
  private serverFails = false;
  private noteStep: (text: string) => void = () => {};
  private reportFailure: FailureReporter = () => {};

  constructor(
    private readonly packs: MapPackStore,
    private readonly regions: InstalledRegions,
    left: LeftDownload | null,
  ) {
    this.job = left?.job ?? null;
    this.endedCheck = left?.endedCheck ?? null;
    this.leaveAppState = onAppState(state => this.followForeground(state === 'active'));
    if (left?.shown.interrupted) this.scheduleRetry();
  }

  /** Brings a region of the loaded catalog, or what is new of it. Does nothing while there is another download. */
  readonly downloadRegion = async (region: string, { auto = false } = {}): Promise<void> => {
    const job = this.newJob(region, { auto });
    if (job) await this.goOn(job, 0);
  };

  /** The driver pauses. Small files that are under way arrive first. */
  readonly pauseDownload = (): void => {
    const { job } = this;
    if (!job || this.shown?.phase !== 'downloading') return;
    job.pausedByDriver = true;
    this.run?.pause('driver');
  };

  readonly resumeDownload = async ({ byDriver = true } = {}): Promise<void> => {
    const { job, shown } = this;
    if (!job || shown?.phase !== 'paused') return;
    this.retries.cancel();
    delete job.pausedByDriver;
    delete job.checkEnded;
    if (byDriver) this.retries.startOver();
    if (byDriver && job.auto) job.anyNetwork = true;
    await this.goOn(job, shown.bytes);
  };

  /** Ends the download and deletes what it fetched. */
  readonly cancelDownload = (): void => {
    this.retries.cancel();
    this.endRun();
    this.discard();
  };

  /** The download follows this network from now on. */
  readonly setDownloadNetwork = (source: DownloadNetworkSource): void => {
    this.leaveNetworkSource();
    this.networkSource = source;
    this.leaveNetworkSource = source.subscribe(this.takeNetwork);
    source.current().then(this.takeNetwork, () => {});
  };

  /** Receives a line for every step of a download. */
  readonly onMapDownloadStep = (reporter: (text: string) => void): void => {
    this.noteStep = reporter;
  };

  /** Receives every failure, and at once a check during which the app ended. */
  readonly onMapDownloadFailed = (reporter: FailureReporter): void => {
    this.reportFailure = reporter;
    const { job, endedCheck } = this;
    if (job && endedCheck) {
      this.report(new Error(`The app ended while checking the map: ${endedCheck}`), job, endedCheck);
    }
    this.endedCheck = null;
  };

  /** Stops where it is, as when the app ends: the next start takes it up. */
  close(): void {
    this.retries.cancel();
    this.leaveAppState();
    this.leaveNetworkSource();
    this.endRun();
  }

  private get shown() {
    return this.packs.getMapPacks().download;
  }

  /** Null where there is another download, nothing to fetch or no room for it. */
  private newJob(region: string, terms: Pick<MapDownloadJob, 'auto' | 'anyNetwork'>): MapDownloadJob | null {
    const { installed, catalog, download: other } = this.packs.getMapPacks();
    const entry = catalog?.regions.find(offered => offered.region === region);
    if (!catalog || !entry || other) return null;
    const plan = planJob(installed, catalog, entry);
    if (plan.files.length === 0) return null;

    removeLeftovers();
    const needed = neededBytes(plan.total);
    if (files.freeBytes() < needed) {
      this.packs.showDownload({ downloadError: noSpaceFor(plan), downloadErrorKind: 'space' });
      return null;
    }
    this.job = { ...plan, ...terms };
    this.retries.forget();
    return this.job;
  }

  private async goOn(job: MapDownloadJob, bytes: number): Promise<void> {
    const run = new DownloadRun(job, this.packs, this.regions, text => this.noteStep(text));
    this.run = run;
    this.serverFails = false;
    this.packs.showDownload({ download: shownDownload(job, 'downloading', bytes) });
    try {
      const isInstalled = await run.toEnd();
      if (this.run !== run) return;
      this.run = null;
      this.retries.startOver();
      if (isInstalled) this.forget();
      else this.showPaused(job, Math.max(job.done, this.shown?.bytes ?? 0), run.pauseWish === 'network');
      // The network may have come back while the last files were still arriving.
      if (run.pauseWish === 'network') this.followNetwork();
    } catch (error) {
      if (this.run !== run) return;
      this.run = null;
      this.fail(error as Error, job, run.pauseWish === 'driver');
    }
  }

  private endRun(): void {
    this.run?.cancel();
    this.run = null;
  }

  private showPaused(job: MapDownloadJob, bytes: number, interrupted: boolean): void {
    const download = shownDownload(job, 'paused', bytes);
    if (interrupted) download.interrupted = true;
    if (interrupted && this.serverFails && this.network !== 'none') download.serverFails = true;
    if (interrupted && waitsForWifi(job, this.network)) download.wifi = true;
    this.packs.showDownload({ download });
  }

  /**
   * What may pass is waited for; anything else ends the download, unless there is another way to the map. The driver's wish to
   * pause holds, whatever ended the run.
   */
  private fail(error: Error, job: MapDownloadJob, pausedByDriver: boolean): void {
    const file = job.files[job.index];
    if (isPassing(error, job)) {
      if (this.retries.isFirst) this.report(error, job, file.label);
      if (mayBeGone(error) && !pausedByDriver) void this.findAnotherWay(error, job);
      else this.tryLater(error, job, pausedByDriver);
      return;
    }
    if (!job.steppedBack) this.report(error, job, file?.label ?? 'verify');
    if (pausedByDriver || kindOf(error) === 'space') this.discard(error);
    else void this.findAnotherWay(error, job);
  }

  private tryLater(error: Error, job: MapDownloadJob, pausedByDriver = false): void {
    this.serverFails = kindOf(error) === 'http';
    trySaveJob(job);
    const arrived = arrivedBytes(job);
    this.retries.failedAt(arrived);
    this.showPaused(job, arrived, !pausedByDriver);
    if (!pausedByDriver) this.scheduleRetry();
  }

  /** To try the same again would not help. Since the download began the server may have got newer maps, or a new file. */
  private async findAnotherWay(error: Error, job: MapDownloadJob): Promise<void> {
    const catalog = await this.packs.loadCatalog();
    if (this.job !== job) return;
    if (!isFetched(job) && !(catalog && this.mayGoOn(job))) {
      this.tryLater(error, job, job.pausedByDriver);
      return;
    }
    const id = job.region.region;
    const entry = catalog?.regions.find(({ region }) => region === id);
    const planned = catalog && entry && planJob(this.packs.getMapPacks().installed, catalog, entry).files;
    if (planned && JSON.stringify(planned) !== JSON.stringify(job.files)) {
      this.discard();
      const next = this.newJob(id, { auto: job.auto, anyNetwork: job.anyNetwork });
      // The old job needed no network for its check, and this may be another one by now.
      if (next && this.mayGoOn(next)) await this.goOn(next, 0);
      else if (next) this.tryLater(error, next);
    } else if (planned && job.version && kindOf(error) === 'changed') {
      // Servers that share the work may each have a name of their own for the same file.
      delete job.version;
      await this.goOn(job, arrivedBytes(job));
    } else if (isFetched(job) && stepBack(job)) {
      if (planned && this.mayGoOn(job)) await this.goOn(job, arrivedBytes(job));
      else this.tryLater(error, job);
    } else if (planned && isPassing(error, job)) this.tryLater(error, job);
    else this.discard(error);
  }

  /** To be asked after a wait without a run, which would have heard of a pause. */
  private mayGoOn(job: MapDownloadJob): boolean {
    return !job.pausedByDriver && mayTransfer(job, this.network);
  }

  private report(error: Error, { region, index, files }: MapDownloadJob, file: string): void {
    this.reportFailure(error, { region: region.region, file, index, files: files.length });
  }

  private forget(): void {
    this.job = null;
    trySaveJob(null);
    this.packs.showDownload({ download: null });
  }

  /** Forgets the job first: a job whose files are gone would only fail at the next start. */
  private discard(error?: Error): void {
    const { job } = this;
    this.job = null;
    trySaveJob(null);
    try {
      if (job) removeJobFiles(job, this.packs.getMapPacks().installed);
    } catch (problem) {
      // The next download removes them.
      console.warn('parts of a map stay on the disk', problem);
    }
    const kind = kindOf(error);
    // A browser may report free space that isn't there: then only a write finds out.
    const message = job && kind === 'space' ? noSpaceFor(job) : error?.message;
    this.packs.showDownload({
      download: null,
      downloadError: message ?? null,
      downloadErrorKind: error ? kind : null,
    });
  }

  /** Out of the foreground nothing is tried again; the return to it takes over. */
  private scheduleRetry(): void {
    this.retries.cancel();
    if (getAppState() !== 'active') return;
    this.retries.schedule(() => {
      const { job, shown } = this;
      if (job && shown?.interrupted && mayTransfer(job, this.network)) {
        void this.resumeDownload({ byDriver: false });
      }
    });
  }

  private readonly takeNetwork = (kind: DownloadNetworkKind): void => {
    this.network = kind;
    this.followNetwork();
  };

  /** Pauses without a fitting network and goes on with one. What the driver paused stays paused. */
  private followNetwork(): void {
    const { job, shown } = this;
    if (!job || !shown) return;
    const allowed = mayTransfer(job, this.network);
    if (shown.phase === 'downloading' && !allowed) this.run?.pause('network');
    if (shown.phase !== 'paused' || !shown.interrupted) return;
    if (allowed && getAppState() === 'active') {
      this.retries.startOver();
      void this.resumeDownload({ byDriver: false });
    } else this.showPaused(job, shown.bytes, true);
  }

  private followForeground(isInFront: boolean): void {
    if (!isInFront) this.run?.leaveFront();
    else if (this.shown) {
      const asked = this.networkSource?.current().then(this.takeNetwork, () => this.followNetwork());
      if (!asked) this.followNetwork();
    }
  }
}

function kindOf(error: Error | undefined): PlatformErrorKind {
  return error instanceof PlatformError ? error.kind : 'failed';
}

function noSpaceFor({ total }: DownloadPlan): string {
  return `Not enough free space: ${Math.ceil(neededBytes(total) / 1e6)} MB needed`;
}
