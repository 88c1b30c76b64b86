import type { ResumeRecord } from '../../platform/downloads';
import { kvStore } from '../../platform/kvStore';
import {
  type Fields,
  isFlag,
  isListOf,
  isRecordOf,
  isText,
  mended,
  optional,
  orNull,
} from '../../platform/records';
import type { CatalogRegion } from './catalog';
import { isDate, isInnerPath, isMd5, isRegion, isSize } from './checkCatalog';
import type { CommonRelease } from './installedMaps';

export interface MapJobFile {
  url: string;
  /** Where it is downloaded to, inside the map folder. */
  dest: string;
  size: number;
  md5: string;
  /** Names the file in notes and errors. */
  label: string;
}

/** What one region's download has to fetch, and how far it is. */
export interface DownloadPlan {
  region: CatalogRegion;
  osm_date: string;
  /** The common files that are fetched; null when the installed ones are current. */
  common: CommonRelease | null;
  tiles: boolean;
  graph: boolean;
  search: boolean;
  files: MapJobFile[];
  /** The first file that is not downloaded yet. */
  index: number;
  /** Bytes of all files before it. */
  done: number;
  total: number;
}

/** The one map download. It outlives the app: what is saved here is all that the next start knows. */
export interface MapDownloadJob extends DownloadPlan {
  /** Started by the app, so it uses no metered network and does not install during a drive. */
  auto: boolean;

  // Written by `MapDownloads`, which starts and ends runs.
  pausedByDriver?: boolean;
  /** The driver resumed an automatic download by hand. */
  anyNetwork?: boolean;
  /** A file that had arrived failed its check, and was wanted again. */
  steppedBack?: boolean;
  /** The app ended during a step in front: maybe because of it, so only the driver starts it again. */
  checkEnded?: boolean;

  // Written by the run under way, as are `index` and `done`.
  /** Where the paused transfer of the file at `index` goes on. */
  resume?: ResumeRecord;
  /** What the server called the version of the file at `index` that has begun to arrive. */
  version?: string;
  /** Number of verified files. */
  checked?: number;
  /** The step under way after the download: a file's label, "small files" or "install". */
  checking?: string;
  /** The app was not in front all through that step, so the system may have ended it for reasons of its own. */
  checkingInBackground?: boolean;
  /** All files are verified, and some may have taken their final places. */
  installing?: boolean;
}

/** What screens show of the download. */
export interface MapDownload {
  region: string;
  phase: 'downloading' | 'paused' | 'verifying' | 'waiting';
  bytes: number;
  total: number;
  auto: boolean;
  /** Paused, but not by the driver: it goes on by itself. */
  interrupted?: true;
  /** The server answers, but cannot give the file just now. */
  serverFails?: true;
  /** It waits for a network that costs nothing. */
  wifi?: true;
  /** The app ended during a check; the driver decides. */
  checkEnded?: true;
}

export function shownDownload(
  { region, total, auto }: MapDownloadJob,
  phase: MapDownload['phase'],
  bytes: number,
): MapDownload {
  return { region: region.region, phase, bytes, total, auto };
}

const KEY = 'map-download-job';

const JOB: Fields<MapDownloadJob> = {
  region: isRegion,
  osm_date: isDate,
  common: orNull(isRecordOf({ osm_date: isDate, fingerprint: isText })),
  tiles: isFlag,
  graph: isFlag,
  search: isFlag,
  files: isListOf(isRecordOf({ url: isText, dest: isInnerPath, size: isSize, md5: isMd5, label: isText })),
  index: isSize,
  done: isSize,
  total: isSize,
  auto: [isFlag, false],
  pausedByDriver: optional(isFlag),
  anyNetwork: optional(isFlag),
  steppedBack: optional(isFlag),
  checkEnded: optional(isFlag),
  resume: optional(isRecordOf({ url: isText, fileUri: isText, resumeData: isText })),
  version: optional(isText),
  checked: optional(isSize),
  checking: optional(isText),
  checkingInBackground: optional(isFlag),
  installing: optional(isFlag),
};

export function readJob(): MapDownloadJob | null {
  const job = mended(kvStore.getJson(KEY), JOB);
  return job && job.index <= job.files.length ? job : null;
}

export function saveJob(job: MapDownloadJob | null): void {
  kvStore.setJson(KEY, job);
}

/** For the ways out of a failure, which a full disk must not block: then the next start finds an older state. */
export function trySaveJob(job: MapDownloadJob | null): void {
  try {
    saveJob(job);
  } catch (error) {
    console.warn('the map download is not saved', error);
  }
}
