import { build, nativeBuildNumber } from '../../platform/device';
import { download } from '../../platform/downloads';
import { httpError, PlatformError } from '../../platform/errors';
import type { Uri } from '../../platform/files';
import * as files from '../../platform/files';
import { getInTime } from '../../platform/httpInTime';
import { openLink, startActivity } from '../../platform/screens';
import { shareFile } from '../../platform/share';
import { updates } from '../../platform/updates';
import { ALTSTORE_SOURCE_URL, isThisDevice, STORE_BUILD } from '../settings/buildSettings';

/** The newest build of the app on the server, as its record tells it. */
export interface LatestBuild {
  build: number;
  /** Beside the record on the server. */
  file: string;
  /** Bytes. */
  size: number;
  md5: string;
  platform: 'android' | 'ios';
  /** Which script updates it takes. */
  runtime: string;
  /** ISO date and time. */
  date?: string;
  version?: string;
  notes: string[];
}

/** The build that runs. */
export interface OwnBuild {
  /** Null when the device doesn't tell. */
  build: number | null;
  runtime: string | null;
  /** False in development. */
  release: boolean;
}

const FOLDER: Uri = `${files.cacheUri}/app-update`;
/** Ends the names of files that are not checked yet. */
const PART = '.part';
const DAMAGED = 'The download is damaged: try again';
const READ_PERMISSION = 1;

let known: string | null = null;

/** Never fails; null when the device doesn't tell. */
export const nativeBuildReady: Promise<string | null> = nativeBuildNumber().then(
  number => {
    const text = number?.trim() ?? '';
    known = text === '' || text === '0' ? null : text;
    return known;
  },
  () => null,
);

/** Null until `nativeBuildReady` has settled. */
export function nativeBuild(): string | null {
  return known;
}

export function ownBuild(): OwnBuild {
  const number = Number(known);
  return {
    build: Number.isSafeInteger(number) && number > 0 ? number : null,
    runtime: updates.runtimeVersion,
    release: updates.enabled,
  };
}

/** Null when there is nothing for this install. */
export async function fetchLatestBuild(origin: string | null): Promise<LatestBuild | null> {
  // A page has no native part: its updates come with the script.
  if (build.platform === 'web' || STORE_BUILD || !origin) return null;
  // Installed programs come over a connection that nobody can change.
  const isSafe = new URL(origin).protocol === 'https:' || isThisDevice(origin);
  if (!isSafe) throw new Error('Latest build: the server has no https');
  const url = `${origin}/apps/${build.platform}/latest.json`;
  const { status, body } = await getInTime(url, { headers: { 'cache-control': 'no-cache' } });
  if (status === 404) return null;
  if (status < 200 || status >= 300) throw new Error(`Latest build: ${httpError(status).message}`);
  return toLatestBuild(JSON.parse(body));
}

/** The record's file name becomes a path, here and on the server. */
function toLatestBuild(record: Partial<LatestBuild> | null): LatestBuild | null {
  if (!record || !Number.isSafeInteger(record.build) || typeof record.file !== 'string') return null;
  if (!/^[^/\\]+$/.test(record.file) || /^\.+$/.test(record.file) || record.platform !== build.platform)
    return null;
  const { date, notes } = record;
  return {
    ...(record as LatestBuild),
    date: typeof date === 'string' ? date : undefined,
    notes: Array.isArray(notes) ? notes.filter(note => typeof note === 'string') : [],
  };
}

export function buildFileUrl(origin: string | null, { platform, file }: LatestBuild): string {
  return `${origin}/apps/${platform}/${encodeURIComponent(file)}`;
}

/** The complete file, or null. */
export function downloadedFile(record: LatestBuild): Uri | null {
  const file = fileOf(record);
  return files.sizeOf(file) === record.size ? file : null;
}

/** Null after an abort. */
export async function downloadBuild(
  record: LatestBuild,
  url: string,
  { onProgress, signal }: { onProgress(bytesWritten: number): void; signal: AbortSignal },
): Promise<Uri | null> {
  const complete = downloadedFile(record);
  if (complete) return complete;
  files.makeFolder(FOLDER);
  const file = fileOf(record);
  const part = file + PART;
  try {
    if (!(await download(url, part, { onProgress, signal, size: record.size }))) return null;
    const isWhole = await isAsRecorded(part, record);
    // After an abort the next download may already be writing under the same name.
    if (signal.aborted) return null;
    if (!isWhole) {
      files.remove(part);
      throw new Error(DAMAGED);
    }
    if (files.exists(file)) files.remove(file);
    files.rename(part, record.file);
    return file;
  } catch (error) {
    if (signal.aborted) return null;
    throw error;
  }
}

export function clearDownloads(): void {
  try {
    if (files.exists(FOLDER)) files.remove(FOLDER);
  } catch (error) {
    console.warn('old builds stay in the cache', error);
  }
}

/** Hands a downloaded build to the system. Nothing happens while there is none. */
export async function openDownloadedBuild(record: LatestBuild): Promise<void> {
  const file = downloadedFile(record);
  if (!file) return;
  // It may have lain there for days.
  if (!(await isAsRecorded(file, record))) {
    files.remove(file);
    throw new Error(DAMAGED);
  }
  await (record.platform === 'android' ? installApk(file) : shareIpa(file));
}

export async function installApk(file: Uri): Promise<void> {
  if (!startActivity) throw new PlatformError('unavailable', 'no app packages are installed here');
  await startActivity({
    action: 'android.intent.action.VIEW',
    data: file,
    type: 'application/vnd.android.package-archive',
    flags: READ_PERMISSION,
  });
}

/** Hands a build on to the app that installs it. */
export function shareIpa(file: Uri): Promise<void> {
  return shareFile(file, { uti: 'com.apple.itunes.ipa', mimeType: 'application/octet-stream' });
}

/** Adds this app's source to the store app for side-loaded builds; false when none opens. */
export async function openAltStore(): Promise<boolean> {
  if (!ALTSTORE_SOURCE_URL) return false;
  for (const scheme of ['altstore-classic', 'altstore']) {
    try {
      await openLink(`${scheme}://source?url=${encodeURIComponent(ALTSTORE_SOURCE_URL)}`);
      return true;
    } catch {
      // The other one may be installed.
    }
  }
  return false;
}

function fileOf({ file }: LatestBuild): Uri {
  return `${FOLDER}/${encodeURIComponent(file)}`;
}

async function isAsRecorded(file: Uri, record: LatestBuild): Promise<boolean> {
  const { size, md5 } = await files.info(file);
  return size === record.size && md5 === record.md5;
}
