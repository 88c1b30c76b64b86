import { createMD5 } from 'hash-wasm/dist/md5.umd.min.js';
import { nextTurn } from '../clock';
import { PlatformError } from '../errors';
import { BrowserDisk } from './browserDisk';
import { type Failure, type Line, type SyncRequest, syncAnswers } from './channel';
import { StepsInOrder, whenReady } from './disk';
import { diskError, FileStore } from './fileStore';
import type { AsyncCalls, AsyncRequest, FromWorker, ToWorker } from './messages';
import { type ReportProgress, receive } from './receive';

/** Between two blocks other callers get their turn. */
const HASH_BLOCK = 1024 * 1024;
/** Soon enough for the next look at the free space, late enough to collect what one task leaves. */
const TIDY_MS = 50;

const send = (message: FromWorker, transfer: Transferable[] = []) =>
  globalThis.postMessage(message, { transfer });
const aborts = new Map<number, AbortController>();
/** Of all callers: a file must not be closed before what was written to it. */
const steps = new StepsInOrder();

globalThis.onmessage = async ({ data }: MessageEvent<ToWorker>) => {
  if (!('open' in data)) return;
  try {
    await serve(data.open);
    send({ ready: true });
  } catch (error) {
    send({ broken: failureOf(error) });
  }
};

async function serve(line: Line): Promise<void> {
  const disk = await openDisk().catch(error => {
    const failure = diskError(error);
    // Chromium opens these files only when it is started again.
    const isBlocked = error.name === 'InvalidStateError';
    throw failure.kind === 'space' || isBlocked
      ? failure
      : new PlatformError('unavailable', `no storage: ${failure.message}`);
  });
  const store = await whenReady(() => new FileStore(disk));
  const handlers = asyncHandlers(disk, store);
  const answerMain = syncServer(store, line);

  globalThis.onmessage = ({ data }: MessageEvent<ToWorker>) => {
    if ('call' in data) answerMain(data);
    else if ('ask' in data) answerAsync(handlers, data).finally(() => tidySoon(store));
    else if ('abort' in data) aborts.get(data.abort)?.abort();
    else if ('connect' in data) {
      const answer = syncServer(store, data.line);
      data.connect.onmessage = event => answer(event.data);
    }
  };
}

async function openDisk(): Promise<BrowserDisk> {
  const { lost } = await takeLock();
  const disk = await BrowserDisk.open(() => send({ gone: true }));
  lost.then(() => {
    // First, as closing never ends where the browser has cleared the files.
    send({ takenOver: true });
    disk.close();
  });
  return disk;
}

/** The newest page gets the lock at once, since an older one may be frozen and never let go. */
function takeLock(): Promise<{ lost: Promise<void> }> {
  return new Promise((resolve, reject) => {
    let lose = () => {};
    const lost = new Promise<void>(done => {
      lose = done;
    });
    const holdForever = () => {
      resolve({ lost });
      return new Promise<never>(() => {});
    };
    navigator.locks.request('vurov-files', { steal: true }, holdForever).catch(error => {
      reject(error);
      lose();
    });
  });
}

function syncServer(store: FileStore, line: Line): (request: SyncRequest) => void {
  const answers = syncAnswers(line);
  return async ({ call, operation, args = [], bytes }) => {
    if (!operation) return answers.next(call);
    if (bytes !== undefined) args.push(answers.room.subarray(0, bytes));
    try {
      if (operation === 'freeBytes') return answers.answer(call, await freeBytes(store));
      if (operation === 'read') {
        const [handle, offset, length] = args as Parameters<FileStore['read']>;
        const into = answers.room.subarray(0, length);
        return answers.filled(call, await steps.run(() => store.readInto(handle, offset, into)));
      }
      const run = store[operation] as (...all: unknown[]) => unknown;
      answers.answer(call, await steps.run(() => run.apply(store, args)));
      tidySoon(store);
    } catch (error) {
      answers.fail(call, failureOf(error));
    }
  };
}

/** Counts what is about to be removed as free: removing it takes a disk longer than the page should wait. */
async function freeBytes(store: FileStore): Promise<number> {
  const { wasteBytes } = store;
  const { quota = 0, usage = 0 } = await navigator.storage.estimate();
  return Math.max(0, quota - usage + wasteBytes);
}

interface Caller {
  onProgress: ReportProgress;
  signal: AbortSignal;
}

type Handlers = {
  [Name in keyof AsyncCalls]: (
    caller: Caller,
    ...args: Parameters<AsyncCalls[Name]>
  ) => ReturnType<AsyncCalls[Name]>;
};

async function answerAsync(handlers: Handlers, { ask, operation, args }: AsyncRequest): Promise<void> {
  const abort = new AbortController();
  aborts.set(ask, abort);
  const caller: Caller = {
    signal: abort.signal,
    onProgress: (bytesWritten, version) => send({ progress: ask, bytesWritten, version }),
  };
  try {
    const run = handlers[operation] as (caller: Caller, ...all: unknown[]) => Promise<unknown>;
    const value = await run(caller, ...args);
    send({ answer: ask, value }, value instanceof ArrayBuffer ? [value] : []);
  } catch (error) {
    send({ answer: ask, failure: failureOf(error) });
  } finally {
    aborts.delete(ask);
  }
}

function asyncHandlers(disk: BrowserDisk, store: FileStore): Handlers {
  return {
    async info(_caller, path) {
      if (store.sizeOf(path) === null) return { size: 0, md5: '' };
      const hash = await createMD5();
      const { handle, size } = await whenReady(() => store.openRead(path));
      try {
        const block = new Uint8Array(HASH_BLOCK);
        for (let at = 0; at < size; at += HASH_BLOCK) {
          const length = await whenReady(() => store.readInto(handle, at, block));
          hash.update(block.subarray(0, length));
          await new Promise<void>(nextTurn);
        }
        return { size, md5: hash.digest('hex') };
      } finally {
        store.close(handle);
      }
    },
    async readAt(_caller, path, offset, length) {
      return bufferOf(await steps.run(() => store.readAt(path, offset, length)));
    },
    async writeFile(_caller, path, bytes) {
      await steps.run(() => store.writeFile(path, bytes));
      tidySoon(store);
    },
    async read(_caller, handle, offset, length) {
      return bufferOf(await steps.run(() => store.read(handle, offset, length)));
    },
    write: (_caller, handle, bytes) => steps.run(() => store.write(handle, bytes)),
    snapshot: (_caller, path) => disk.snapshot(store.fileOf(path)),
    receive: (caller, request) => receive(store, request, { fetch: (...all) => fetch(...all), ...caller }),
  };
}

/** A buffer that goes to the page without a copy. */
function bufferOf(bytes: Uint8Array<ArrayBuffer>): ArrayBuffer {
  return bytes.byteLength === bytes.buffer.byteLength ? bytes.buffer : bytes.slice().buffer;
}

let tidying = false;

function tidySoon(store: FileStore): void {
  if (tidying || !store.hasWaste()) return;
  tidying = true;
  setTimeout(() => {
    tidying = false;
    try {
      store.removeWaste();
    } catch (error) {
      // The page that took over removes it, or the next start does.
      console.warn('unused files stay', error);
    }
  }, TIDY_MS);
}

function failureOf(error: unknown): Failure {
  const { kind, message, status } = diskError(error);
  return { kind, message, status };
}
