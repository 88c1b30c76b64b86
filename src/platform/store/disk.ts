/** An open file. `FileSystemSyncAccessHandle` is one. */
export interface DiskFile {
  getSize(): number;
  /** Gives the number of bytes read, 0 behind the end. */
  read(into: Uint8Array, options: { at: number }): number;
  write(bytes: Uint8Array, options: { at: number }): number;
  truncate(size: number): void;
  flush(): void;
}

/** Says whose the files are. There before all others, and as long as any. */
export const OWNER_FILE = 'owner';

/** Files without folders, each under a name of its own that is never used again. */
export interface Disk {
  /** The names there were at the first call. */
  names(): string[];
  /** An open file; one that does not exist is made. Throws `NotReady` while it is being opened. */
  file(name: string): DiskFile;
  /** The name of a new, empty, open file. Throws `NotReady` when none is at hand. */
  create(): string;
  /** Removes the file, maybe later. */
  remove(name: string): void;
}

/**
 * Thrown by a step that works synchronously but needs a file which the browser opens asynchronously.
 * Steps ask for all their files before they change anything, so they can simply run again.
 */
export class NotReady {
  constructor(readonly soon: Promise<unknown>) {}
}

/** Runs a synchronous step, again after each file it had to wait for. */
export async function whenReady<T>(step: () => T): Promise<T> {
  for (;;) {
    try {
      return step();
    } catch (reason) {
      if (!(reason instanceof NotReady)) throw reason;
      await reason.soon;
    }
  }
}

/** Runs steps in the order they came, though some have to wait for a file. */
export class StepsInOrder {
  private lastWaiting: Promise<unknown> | null = null;

  async run<T>(step: () => T): Promise<T> {
    if (!this.lastWaiting) {
      try {
        return step();
      } catch (reason) {
        if (!(reason instanceof NotReady)) throw reason;
      }
    }
    const done = Promise.resolve(this.lastWaiting).then(() => whenReady(step));
    const settled = done
      .catch(() => {})
      .then(() => {
        if (this.lastWaiting === settled) this.lastWaiting = null;
      });
    this.lastWaiting = settled;
    return done;
  }
}
