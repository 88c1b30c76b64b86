import { PlatformError } from '../errors';
import { createLine, errorOf, type Line, syncCaller } from './channel';
import type { AsyncCalls, FromWorker, ToWorker } from './messages';
import type { ReportProgress } from './receive';
import type { Call } from './syncFiles';

interface Pending {
  resolve(value: unknown): void;
  reject(error: Error): void;
  onProgress?: ReportProgress;
}

let worker: Worker | null = null;
let callStore: Call | null = null;
const pending = new Map<number, Pending>();
let asked = 0;

/** A worker's script that doesn't arrive fails without a message, or as the one that imports it. */
export const isMissing = (message: string | undefined) => !message || message.includes('importScripts');

/** Starts the file worker, which takes the files over from an older page. `onGone`: the browser has cleared them. */
export function openStore(onTakenOver: () => void, onGone: () => void): Promise<void> {
  const started = new Worker(new URL('./file.worker', window.location.href));
  const line = createLine();
  return new Promise((resolve, reject) => {
    started.onerror = ({ message }) => {
      console.error('the file worker failed', message);
      reject(
        new PlatformError(
          isMissing(message) ? 'network' : 'unavailable',
          `the file worker failed: ${message}`,
        ),
      );
    };
    started.onmessage = ({ data }: MessageEvent<FromWorker>) => {
      if ('ready' in data) {
        worker = started;
        callStore = syncCaller(line, request => started.postMessage(request));
        resolve();
      } else if ('broken' in data) reject(errorOf(data.broken));
      else if ('takenOver' in data) onTakenOver();
      else if ('gone' in data) onGone();
      else if ('progress' in data) pending.get(data.progress)?.onProgress?.(data.bytesWritten, data.version);
      else settle(data);
    };
    started.postMessage({ open: line } satisfies ToWorker);
  });
}

export const call: Call = (operation, ...args) => {
  if (!callStore) throw notStarted();
  return callStore(operation, ...args);
};

/** Asks the file worker without holding up the page. */
export function ask<Operation extends keyof AsyncCalls>(
  operation: Operation,
  args: Parameters<AsyncCalls[Operation]>,
  { onProgress, signal }: { onProgress?: ReportProgress; signal?: AbortSignal } = {},
): ReturnType<AsyncCalls[Operation]> {
  const answer = new Promise((resolve, reject) => {
    if (!worker) throw notStarted();
    asked += 1;
    const number = asked;
    pending.set(number, { resolve, reject, onProgress });
    send({ ask: number, operation, args });
    const abort = () => send({ abort: number });
    if (signal?.aborted) abort();
    signal?.addEventListener('abort', abort, { once: true });
  });
  return answer as ReturnType<AsyncCalls[Operation]>;
}

/** A way to the files for another worker, which may sleep while it waits. */
export function openLine(): { line: Line; port: MessagePort } {
  const line = createLine();
  const { port1, port2 } = new MessageChannel();
  if (!worker) throw notStarted();
  worker.postMessage({ connect: port2, line } satisfies ToWorker, [port2]);
  return { line, port: port1 };
}

function send(message: ToWorker): void {
  worker?.postMessage(message);
}

function settle({ answer, value, failure }: Extract<FromWorker, { answer: number }>): void {
  const waiting = pending.get(answer);
  pending.delete(answer);
  if (failure) waiting?.reject(errorOf(failure));
  else waiting?.resolve(value);
}

const notStarted = () => new PlatformError('unavailable', 'the files are not open yet: start() comes first');
