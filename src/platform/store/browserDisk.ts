import { PlatformError } from '../errors';
import { type Disk, type DiskFile, NotReady, OWNER_FILE } from './disk';

type Handle = FileSystemSyncAccessHandle;
type OpenHandle = (options: { mode: 'readwrite-unsafe' }) => Promise<Handle>;

/** New files must be there without waiting; a step seldom makes more than one. */
const SPARES = 4;
/** Open files cost the browser memory and descriptors. */
const MOST_OPEN = 64;

/** One folder of the origin-private file system. Works in a dedicated worker only. */
export class BrowserDisk implements Disk {
  /** The one used last stands last. */
  private readonly handles = new Map<string, Handle>();
  private readonly opening = new Map<string, Promise<void>>();
  private readonly spares: string[] = [];
  private existing: string[] | null = null;
  private closed = false;
  /** The browser has cleared the app's data under it. */
  private isGone = false;
  private last = 0;

  private constructor(
    private readonly folder: FileSystemDirectoryHandle,
    private readonly onGone: () => void,
  ) {}

  static async open(onGone: () => void): Promise<BrowserDisk> {
    const root = await navigator.storage.getDirectory();
    const folder = await root.getDirectoryHandle('store', { create: true });
    await folder.getFileHandle(OWNER_FILE, { create: true });
    return new BrowserDisk(folder, onGone);
  }

  names(): string[] {
    if (!this.existing) throw new NotReady(this.look());
    return this.existing;
  }

  file(name: string): DiskFile {
    if (this.closed) throw takenOver();
    const handle = this.handles.get(name);
    if (!handle) throw new NotReady(this.openFile(name));
    this.handles.delete(name);
    this.handles.set(name, handle);
    return handle;
  }

  create(): string {
    if (this.closed) throw takenOver();
    const name = this.spares.shift();
    const more = this.makeSpare();
    if (!name) throw new NotReady(more);
    more.catch(error => console.warn('no spare file', error));
    return name;
  }

  remove(name: string): void {
    const handle = this.handles.get(name);
    this.handles.delete(name);
    const removed = this.checkFolder().then(() => {
      handle?.close();
      return this.folder.removeEntry(name);
    });
    // Where an older page still holds the file open, the next start removes it.
    removed.catch(() => {});
  }

  /** The browser's own view of a file, for an upload that must not hold it in memory. */
  async snapshot(name: string): Promise<File> {
    return (await this.folder.getFileHandle(name)).getFile();
  }

  /** Lets go of all files, so that the page that took over can remove them. */
  close(): void {
    this.closed = true;
    for (const handle of this.handles.values()) handle.close();
    this.handles.clear();
  }

  private async look(): Promise<void> {
    const names: string[] = [];
    for await (const name of this.folder.keys()) names.push(name);
    for (const name of names) this.last = Math.max(this.last, Number(name) || 0);
    // A full disk has no room for them. What is there can be read all the same, and a new file then fails by itself.
    await Promise.allSettled(Array.from({ length: SPARES }, () => this.makeSpare()));
    this.existing = names;
  }

  private async makeSpare(): Promise<void> {
    this.last += 1;
    const name = String(this.last);
    await this.openFile(name);
    this.spares.push(name);
  }

  private openFile(name: string): Promise<void> {
    const opening =
      this.opening.get(name) ??
      this.openHandle(name).finally(() => {
        this.opening.delete(name);
      });
    this.opening.set(name, opening);
    return opening;
  }

  private async openHandle(name: string): Promise<void> {
    await this.checkFolder();
    const file = await this.folder.getFileHandle(name, { create: true });
    // An older page may be frozen with its files open, so this one must not ask for them alone.
    const open = file.createSyncAccessHandle.bind(file) as OpenHandle;
    const handle = await open({ mode: 'readwrite-unsafe' });
    if (this.closed) handle.close();
    else this.handles.set(name, handle);
    this.closeIdle();
  }

  /**
   * Comes before each file that is made or closed. Once the browser has cleared the folder, Chromium never comes back
   * from closing a file, and after making one it opens the app's files only when it is started again. Looking for one
   * does no harm.
   */
  private async checkFolder(): Promise<void> {
    try {
      await this.folder.getFileHandle(OWNER_FILE);
    } catch (error) {
      if ((error as Error).name === 'NotFoundError' && !this.isGone) {
        this.isGone = true;
        this.onGone();
      }
      throw error;
    }
  }

  private closeIdle(): void {
    for (const [name, handle] of this.handles) {
      if (this.handles.size <= MOST_OPEN) return;
      if (!/^\d+$/.test(name) || this.spares.includes(name)) continue;
      this.handles.delete(name);
      handle.close();
    }
  }
}

const takenOver = () => new PlatformError('unavailable', 'a newer page has taken the files over');
