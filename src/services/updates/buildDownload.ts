import { reports } from '../../platform/reports';
import { buildFileUrl, downloadBuild, type LatestBuild, openDownloadedBuild } from './appBuild';
import type { BuildDownload, UpdateStore } from './updateStore';

/** Brings the newer build of the app, one download at a time. */
export class BuildDownloads {
  /** The handle of the one download. Whoever finds another one here has been cancelled and changes nothing. */
  private current: AbortController | null = null;

  constructor(
    private readonly store: UpdateStore,
    private readonly origin: string | null,
  ) {}

  /** Downloads the offered build; with `install` it opens it then. */
  readonly getBuild = async ({ install = false } = {}): Promise<void> => {
    const record = this.offeredBuild();
    if (!record || this.isDownloading) return;
    const own = new AbortController();
    this.current = own;
    const show = (download: Omit<BuildDownload, 'build' | 'total'> | null) => {
      if (this.current !== own) return;
      this.store.show({ download: download && { build: record.build, total: record.size, ...download } });
    };
    show({ phase: 'downloading', bytes: 0 });
    try {
      const file = await downloadBuild(record, buildFileUrl(this.origin, record), {
        onProgress: bytes => {
          if (this.isDownloading) show({ phase: 'downloading', bytes });
        },
        signal: own.signal,
      });
      show(file === null ? null : { phase: 'ready', bytes: record.size });
      if (file && install) await openDownloadedBuild(record);
    } catch (error) {
      if (this.current !== own) return;
      reports.exception(error, { tags: { feature: 'app-update' } });
      show({ phase: 'failed', bytes: 0, error: (error as Error).message });
    }
  };

  readonly cancelBuildDownload = (): void => {
    this.current?.abort();
    this.current = null;
    this.store.show({ download: null });
  };

  /** Opens the downloaded build; nothing happens while there is none. */
  readonly openBuild = async (): Promise<void> => {
    const record = this.offeredBuild();
    if (!record) return;
    try {
      await openDownloadedBuild(record);
    } catch (error) {
      // A damaged file is gone by now: the driver has to get it anew.
      const failed = { phase: 'failed', bytes: 0, error: (error as Error).message } as const;
      this.store.show({ download: { build: record.build, total: record.size, ...failed } });
      throw error;
    }
  };

  get isDownloading(): boolean {
    return this.store.getUpdateCenter().download?.phase === 'downloading';
  }

  private offeredBuild(): LatestBuild | null {
    const { found, latest } = this.store.getUpdateCenter();
    return found.native ?? latest;
  }
}
