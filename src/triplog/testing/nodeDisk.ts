/*
 * Puts the app's file store on a real folder, so that what one process wrote can be opened by the
 * next. Trip files and settings share one `FileStore`: both reach it through the same `call`,
 * which runs an operation by its name and then clears waste. Below the store, `NodeDisk` maps
 * names to open descriptors and `NodeFile` does synchronous reads and writes at given offsets.
 */
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readdirSync,
  readSync,
  rmSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { kvStoreOver } from '../../platform/kvStore';
import type { Disk, DiskFile } from '../../platform/store/disk';
import { FileStore } from '../../platform/store/fileStore';
import { type Call, syncFiles } from '../../platform/store/syncFiles';
import { openTexts } from '../../platform/store/textJournal';

const FREE_BYTES = 1e12;

/** The app's files and settings as they lie on a phone, in a real folder that outlives the process. */
export function openStorage(folder: string) {
  const store = new FileStore(new NodeDisk(folder));
  const call: Call = (operation, ...args) => {
    // Answered here with a constant, so the real disk's free space plays no part.
    if (operation === 'freeBytes') return FREE_BYTES as never;
    const run = store[operation as keyof FileStore] as (...all: typeof args) => never;
    const answer = run.apply(store, args);
    store.removeWaste();
    return answer;
  };
  const texts = openTexts(call, '/keyValue');
  const settings = kvStoreOver(
    key => texts.get(key) ?? null,
    (key, text) => texts.set(key, text),
  );
  return { files: syncFiles(call), settings };
}

class NodeDisk implements Disk {
  private readonly existing: string[];
  private readonly open = new Map<string, number>();
  private last: number;

  constructor(private readonly folder: string) {
    this.existing = readdirSync(folder);
    // Names that are not numbers count as 0. With files 3 and 7 in the folder, `create` goes on
    // with 8 and cannot hit an existing one.
    this.last = Math.max(0, ...this.existing.map(name => Number(name) || 0));
  }

  names(): string[] {
    return this.existing;
  }

  file(name: string): DiskFile {
    let fd = this.open.get(name);
    if (fd === undefined) {
      // Creates a missing file but does not truncate an existing one, so earlier content survives
      // reopening.
      fd = openSync(join(this.folder, name), constants.O_RDWR | constants.O_CREAT);
      this.open.set(name, fd);
    }
    return new NodeFile(fd);
  }

  create(): string {
    this.last += 1;
    const name = String(this.last);
    this.file(name);
    return name;
  }

  /**
   * Descriptors stay in `open` for the next `file` call; `remove` is what closes them.
   */
  close(): void {}

  remove(name: string): void {
    const fd = this.open.get(name);
    if (fd !== undefined) closeSync(fd);
    this.open.delete(name);
    rmSync(join(this.folder, name), { force: true });
  }
}

class NodeFile implements DiskFile {
  constructor(private readonly fd: number) {}

  getSize = () => fstatSync(this.fd).size;
  read = (into: Uint8Array, { at }: { at: number }) => readSync(this.fd, into, 0, into.length, at);
  write = (bytes: Uint8Array, { at }: { at: number }) => writeSync(this.fd, bytes, 0, bytes.length, at);
  truncate = (size: number) => ftruncateSync(this.fd, size);
  flush = () => fsyncSync(this.fd);
}
