import { PlatformError } from '../platform/errors';
import type { Uri } from '../platform/files';
import * as platformFiles from '../platform/files';
import { fileBlocks } from './fileBlocks';
import type { TripLogSink } from './ulog/writer';
import { MAX_ZIP_BYTES, ZipWriter, zipSize } from './zip';

export interface ListedFile {
  name: string;
  uri: Uri;
  size: number;
}

export interface ArchiveEntry {
  /** Name of a file in the trip folder. */
  name: string;
  modified: Date;
}

/** The folder of trip files. Errors of the file system reach the caller. */
export interface TripFiles {
  /** An existing file is appended to. */
  create(name: string): TripLogSink & { uri: Uri };
  list(): ListedFile[];
  /** A missing file is no error. */
  remove(name: string): void;
  /** The file's content, without holding up the app. */
  blocks(name: string): AsyncIterable<Uint8Array>;
  /** Whether the file exists or not. */
  uri(name: string): Uri;
  /** Packs files into one ZIP, without holding up the app, and gives its address. There is one archive at a time. */
  archive(archiveName: string, entries: readonly ArchiveEntry[]): Promise<Uri>;
  freeBytes(): number;
}

type Files = Pick<
  typeof platformFiles,
  'exists' | 'freeBytes' | 'list' | 'makeFolder' | 'openAppend' | 'openRead' | 'openWrite' | 'remove'
>;

const FOLDER = `${platformFiles.documentsUri}/trips`;
const ARCHIVE_FOLDER = `${platformFiles.cacheUri}/trip-archives`;
const EXTENSION = '.ulg';

/** No letters that look like a digit or like each other. */
const ID_CHARACTERS = 'abcdefghijkmnpqrstuvwxyz23456789';
const ID_LENGTH = 6;

export function tripId(random: () => number = Math.random): string {
  return Array.from(
    { length: ID_LENGTH },
    () => ID_CHARACTERS[Math.floor(random() * ID_CHARACTERS.length)],
  ).join('');
}

/** "20250314-071502", in UTC. */
export function fileStamp(utcMs: number): string {
  return new Date(utcMs).toISOString().slice(0, 19).replaceAll(/[-:]/g, '').replace('T', '-');
}

export function tripFileName(startUtcMs: number, id: string, isManual: boolean): string {
  return `${fileStamp(startUtcMs)}_${id}${isManual ? '_manual' : ''}${EXTENSION}`;
}

/** A file system that cannot tell its room is taken for endless: the first write will say. */
export function roomLeft(files: Pick<TripFiles, 'freeBytes'>): number {
  try {
    return files.freeBytes();
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

const isMissing = (error: unknown) => error instanceof PlatformError && error.kind === 'missing';

/** For the start: what the last run packed has long been shared, takes as much room as all trips, and no browser removes it. */
export function removeOldArchive(): void {
  try {
    if (platformFiles.exists(ARCHIVE_FOLDER)) platformFiles.remove(ARCHIVE_FOLDER);
  } catch (error) {
    console.warn('the last archive of trips stays', error);
  }
}

export function createTripFiles(files: Files = platformFiles): TripFiles {
  const uri = (name: string) => `${FOLDER}/${encodeURIComponent(name)}`;
  const list = (): ListedFile[] => {
    files.makeFolder(FOLDER);
    return files
      .list(FOLDER)
      .filter(({ name, isFolder }) => !isFolder && name.endsWith(EXTENSION))
      .map(({ name, uri, size }) => ({ name, uri, size: size ?? 0 }));
  };
  return {
    uri,
    list,
    freeBytes: files.freeBytes,
    blocks: name => fileBlocks(() => files.openRead(uri(name))),

    create(name) {
      try {
        return files.openAppend(uri(name));
      } catch (error) {
        if (!isMissing(error)) throw error;
        files.makeFolder(FOLDER);
        return files.openAppend(uri(name));
      }
    },

    remove(name) {
      try {
        files.remove(uri(name));
      } catch (error) {
        if (!isMissing(error)) throw error;
      }
    },

    async archive(archiveName, entries) {
      if (files.exists(ARCHIVE_FOLDER)) files.remove(ARCHIVE_FOLDER);
      files.makeFolder(ARCHIVE_FOLDER);
      const wanted = new Set(entries.map(({ name }) => name));
      const neededBytes = zipSize(list().filter(({ name }) => wanted.has(name)));
      if (neededBytes > MAX_ZIP_BYTES) throw new Error('zip: archive is larger than 4 GB');
      if (neededBytes > roomLeft(files)) {
        throw new Error(`not enough free space: the archive takes ${Math.ceil(neededBytes / 1e6)} MB`);
      }

      const archive = files.openWrite(`${ARCHIVE_FOLDER}/${archiveName}`);
      try {
        const zip = new ZipWriter(archive);
        for (const { name, modified } of entries) {
          // It may have been deleted since the start.
          if (!files.exists(uri(name))) continue;
          const content = fileBlocks(() => files.openRead(uri(name)));
          await zip.addFile(name, modified, content);
        }
        zip.finish();
        return archive.uri;
      } catch (error) {
        archive.close();
        files.remove(archive.uri);
        throw error;
      }
    },
  };
}
