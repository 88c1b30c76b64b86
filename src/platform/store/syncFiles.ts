import { joined } from './bytes';
import type { FileStore } from './fileStore';

/** "file://…", percent-escaped, folders without a final "/". */
export type Uri = string;

/** What callers may ask of the file store, wherever that lives. */
export type StoreCalls = Pick<
  FileStore,
  | 'exists'
  | 'sizeOf'
  | 'list'
  | 'readFile'
  | 'writeFile'
  | 'makeFolder'
  | 'remove'
  | 'rename'
  | 'copy'
  | 'openRead'
  | 'read'
  | 'openAppend'
  | 'openWrite'
  | 'write'
  | 'close'
> & { freeBytes(): number };

/** Runs an operation and gives its answer at once. */
export type Call = <Operation extends keyof StoreCalls>(
  operation: Operation,
  ...args: Parameters<StoreCalls[Operation]>
) => ReturnType<StoreCalls[Operation]>;

export interface FileEntry {
  name: string;
  uri: Uri;
  /** Bytes; null for a folder. */
  size: number | null;
  isFolder: boolean;
}

/** Keeps the content it was opened with when the file is removed or replaced. */
export interface FileReader {
  /** Bytes at the time of opening. */
  size: number;
  /** At most `length` bytes, fewer at the end of the file, none behind it. */
  read(offset: number, length: number): Uint8Array;
  /** The same while the page goes on. */
  readSoon?(offset: number, length: number): Promise<Uint8Array>;
  close(): void;
}

export interface FileWriter {
  uri: Uri;
  /** Whoever reads the file finds the bytes at once; the disk has them a moment later. */
  write(bytes: Uint8Array): void;
  /** The same, told when the disk has them: for long files, of which not all can wait in memory. */
  writeSoon?(bytes: Uint8Array): Promise<void>;
  close(): void;
}

/**
 * Synchronous: the result is there when a call returns, and every later call sees the effect. The disk follows a moment later, in the
 * same order; so an app that is killed loses the last moment, and no more. Only some files can be read at once: `start` is told which.
 */
export interface SyncFiles {
  /** File or folder. */
  exists(uri: Uri): boolean;
  /** What the browser still lets the app store. */
  freeBytes(): number;
  /** Bytes; null: no such file. */
  sizeOf(uri: Uri): number | null;
  /** What lies in a folder, in any order. */
  list(folder: Uri): FileEntry[];
  readText(uri: Uri): string;
  /** The whole file, atomic: old or new text, never half. */
  writeText(uri: Uri, text: string): void;
  /** With parents; an existing folder is no error. */
  makeFolder(uri: Uri): void;
  /** A file, or a folder with its content. */
  remove(uri: Uri): void;
  /** A file or folder, in the same parent, atomic. Throws when the new name exists. */
  rename(uri: Uri, newName: string): void;
  /** Replaces the target. */
  copy(from: Uri, to: Uri): void;
  openRead(uri: Uri): FileReader;
  /** Creates the file, or goes on at its end. */
  openAppend(uri: Uri): FileWriter;
  /** From the start; the old content is dropped. */
  openWrite(uri: Uri): FileWriter;
}

/** Longer reads and writes are cut up; the memory shared with other threads holds no more than this. */
export const BLOCK = 1024 * 1024;

/** Reads and writes of long files, for which the page doesn't wait. */
export interface SoonCalls {
  read(handle: number, offset: number, length: number): Promise<Uint8Array>;
  write(handle: number, bytes: Uint8Array): Promise<void>;
}

export function syncFiles(call: Call, soon?: SoonCalls): SyncFiles {
  const writer = (uri: Uri, handle: number): FileWriter => ({
    uri,
    writeSoon: soon && (bytes => soon.write(handle, bytes)),
    write(bytes) {
      for (let at = 0; at < bytes.length; at += BLOCK) call('write', handle, bytes.subarray(at, at + BLOCK));
    },
    close: () => call('close', handle),
  });
  return {
    exists: uri => call('exists', pathOf(uri)),
    freeBytes: () => call('freeBytes'),
    sizeOf: uri => call('sizeOf', pathOf(uri)),
    list: folder =>
      call('list', pathOf(folder)).map(({ name, size }) => ({
        name,
        uri: `${folder}/${escaped(name)}`,
        size,
        isFolder: size === null,
      })),
    readText: uri => new TextDecoder().decode(call('readFile', pathOf(uri))),
    writeText: (uri, text) => call('writeFile', pathOf(uri), new TextEncoder().encode(text)),
    makeFolder: uri => call('makeFolder', pathOf(uri)),
    remove: uri => call('remove', pathOf(uri)),
    rename: (uri, newName) => call('rename', pathOf(uri), newName),
    copy: (from, to) => call('copy', pathOf(from), pathOf(to)),
    openRead(uri) {
      const { handle, size } = call('openRead', pathOf(uri));
      return {
        size,
        read: (offset, length) => readBlocks(call, handle, offset, length),
        readSoon: soon && ((offset, length) => soon.read(handle, offset, length)),
        close: () => call('close', handle),
      };
    },
    openAppend: uri => writer(uri, call('openAppend', pathOf(uri))),
    openWrite: uri => writer(uri, call('openWrite', pathOf(uri))),
  };
}

/** At most `length` bytes, fewer at the end of the file. */
export function readBlocks(
  call: Call,
  handle: number,
  offset: number,
  length: number,
): Uint8Array<ArrayBuffer> {
  const blocks: Uint8Array<ArrayBuffer>[] = [];
  let read = 0;
  do {
    const block = call('read', handle, offset + read, Math.min(BLOCK, length - read));
    blocks.push(block);
    read += block.length;
    if (block.length < BLOCK) break;
  } while (read < length);
  return blocks.length === 1 ? blocks[0] : joined(blocks);
}

export const documentsUri: Uri = 'file:///documents';
export const cacheUri: Uri = 'file:///cache';

/** The plain path: without "file://", percent-escapes decoded. */
export function pathOf(uri: Uri): string {
  return decodeURIComponent(uri.replace(/^file:\/\//, ''));
}

/** Escaped as `URL` does it, so that a listed address equals one put together from plain names. */
function escaped(name: string): string {
  return encodeURI(name).replace(/[?#]/g, encodeURIComponent);
}
