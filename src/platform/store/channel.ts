import { PlatformError, type PlatformErrorKind } from '../errors';
import { type Call, BLOCK as ROOM, type StoreCalls } from './syncFiles';

/**
 * Synchronous calls between threads: the request goes as a message, the answer comes back through shared
 * memory, which the caller watches. Answers longer than the memory come in blocks.
 */
export type Line = SharedArrayBuffer;

/** Without an operation: the next block of the answer before. */
export interface SyncRequest {
  call: number;
  operation?: keyof StoreCalls;
  args?: unknown[];
  /** The last argument is so many bytes at the start of the shared memory. */
  bytes?: number;
}

export interface Failure {
  kind: PlatformErrorKind;
  message: string;
  status?: number;
}

const HEAD_BYTES = 16;
/** The cells of the head. `DONE` holds the number of the last answered call. */
const DONE = 0;
const KIND = 1;
const LENGTH = 2;
const REST = 3;
enum Kind {
  Json,
  Bytes,
  Failure,
}

/** Long enough for a copy of the largest map; by then the file worker must be gone. */
const PATIENCE_MS = 60_000;

export function createLine(): Line {
  return new SharedArrayBuffer(HEAD_BYTES + ROOM);
}

/** The caller's end. */
export function syncCaller(line: Line, post: (request: SyncRequest) => void, patienceMs = PATIENCE_MS): Call {
  const head = new Int32Array(line, 0, HEAD_BYTES / 4);
  const room = new Uint8Array(line, HEAD_BYTES);
  let calls = 0;

  const exchange = (request: Omit<SyncRequest, 'call'>) => {
    calls += 1;
    post({ ...request, call: calls });
    waitFor(head, calls, patienceMs);
  };

  return (operation, ...args) => {
    // An answer that nobody waited for any more must not meet this call in the shared memory, nor be taken for its own.
    waitFor(head, calls, patienceMs);
    const last = args.at(-1) as unknown;
    if (last instanceof Uint8Array && last.length <= ROOM) {
      // In a message each block would be a copy, and their collection would hold up the page now and then.
      room.set(last);
      exchange({ operation, args: args.slice(0, -1), bytes: last.length });
    } else exchange({ operation, args });
    const kind: Kind = head[KIND];
    const bytes = new Uint8Array(head[LENGTH] + head[REST]);
    let at = 0;
    for (;;) {
      bytes.set(room.subarray(0, head[LENGTH]), at);
      at += head[LENGTH];
      if (at >= bytes.length) break;
      exchange({});
    }
    if (kind === Kind.Bytes) return bytes as never;
    const value = bytes.length > 0 ? JSON.parse(new TextDecoder().decode(bytes)) : undefined;
    if (kind === Kind.Failure) throw errorOf(value);
    return value;
  };
}

/** The file worker's end. */
export function syncAnswers(line: Line) {
  const head = new Int32Array(line, 0, HEAD_BYTES / 4);
  const room = new Uint8Array(line, HEAD_BYTES);
  let rest = new Uint8Array(0);

  const finish = (call: number, length: number) => {
    head[LENGTH] = length;
    head[REST] = rest.length;
    Atomics.store(head, DONE, call);
    Atomics.notify(head, DONE);
  };
  const next = (call: number) => {
    const block = rest.subarray(0, ROOM);
    rest = rest.subarray(block.length);
    room.set(block);
    finish(call, block.length);
  };
  const put = (call: number, kind: Kind, bytes: Uint8Array<ArrayBuffer>) => {
    head[KIND] = kind;
    rest = bytes;
    next(call);
  };
  const json = (value: unknown) =>
    value === undefined ? new Uint8Array(0) : new TextEncoder().encode(JSON.stringify(value));

  return {
    next,
    /** For answers that are written in place: fill the start of `room`, then tell the length. */
    room,
    filled(call: number, length: number) {
      head[KIND] = Kind.Bytes;
      finish(call, length);
    },
    answer(call: number, value: unknown) {
      if (value instanceof Uint8Array) put(call, Kind.Bytes, value as Uint8Array<ArrayBuffer>);
      else put(call, Kind.Json, json(value));
    },
    fail: (call: number, failure: Failure) => put(call, Kind.Failure, json(failure)),
  };
}

function waitFor(head: Int32Array, call: number, patienceMs: number): void {
  if (Atomics.load(head, DONE) === call) return;
  const end = performance.now() + patienceMs;
  if (typeof document === 'undefined') {
    Atomics.wait(head, DONE, call - 1, patienceMs);
  } else {
    // The page's main thread may not sleep.
    for (let turn = 1; Atomics.load(head, DONE) !== call; turn++) {
      if (turn % 10_000 === 0 && performance.now() > end) break;
    }
  }
  if (Atomics.load(head, DONE) !== call)
    throw new PlatformError('unavailable', 'the file worker does not answer');
}

export const errorOf = ({ kind, message, status }: Failure) => new PlatformError(kind, message, status);
