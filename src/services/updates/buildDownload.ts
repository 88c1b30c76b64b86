import { reports } from '../../platform/reports';
import { downloadBuild, type LatestBuild, openDownloadedBuild } from './appBuild';
import { type BuildDownload, getUpdateCenter, setUpdateCenter } from './updateState';

/** The handle of the one download. Whoever finds another one here has been cancelled and changes nothing. */
let current: AbortController | null = null;

/** Fetches the newer build of the app, and with `install` opens it then. */
export async function getBuild({ install = false } = {}): Promise<void> {
  const record = offeredBuild();
  if (!record || getUpdateCenter().download?.phase === 'downloading') return;
  const own = new AbortController();
  current = own;
  const show = (download: Omit<BuildDownload, 'build' | 'total'> | null) => {
    if (current !== own) return;
    setUpdateCenter({ download: download && { build: record.build, total: record.size, ...download } });
  };
  show({ phase: 'downloading', bytes: 0 });
  try {
    const onProgress = (bytes: number) => {
      if (getUpdateCenter().download?.phase === 'downloading') show({ phase: 'downloading', bytes });
    };
    const file = await downloadBuild(record, onProgress, own.signal);
    show(file === null ? null : { phase: 'ready', bytes: record.size });
    if (file && install) await openDownloadedBuild(record);
  } catch (error) {
    if (current !== own) return;
    reports.exception(error, { tags: { feature: 'app-update' } });
    show({ phase: 'failed', bytes: 0, error: (error as Error).message });
  }
}

export function cancelBuildDownload(): void {
  current?.abort();
  current = null;
  setUpdateCenter({ download: null });
}

/** Opens the downloaded build; nothing happens while there is none. */
export async function openBuild(): Promise<void> {
  const record = offeredBuild();
  if (record) await openDownloadedBuild(record);
}

function offeredBuild(): LatestBuild | null {
  const { found, latest } = getUpdateCenter();
  return found.native ?? latest;
}
