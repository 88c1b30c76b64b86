import { Worker } from 'node:worker_threads';
import type { NavigatorLink } from '../protocol';

/** A navigator in a thread of its own, for tests and benchmarks in Node. It reads road graphs from the disk. */
export function nodeLink(): NavigatorLink & { stop(): Promise<unknown> } {
  const worker = new Worker(new URL('./nodeRemote.mjs', import.meta.url));
  return {
    post: message => worker.postMessage(message),
    onReply: listener => worker.on('message', listener),
    stop: () => worker.terminate(),
  };
}
