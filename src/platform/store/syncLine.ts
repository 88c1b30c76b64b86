import { PlatformError } from '../errors';
import { BLOCK } from './syncFiles';

/** Memory that two threads share, in which one of them waits for the other's answer. */
export type Memory = SharedArrayBuffer;

export interface SyncRequest<Question> {
  call: number;
  question: Question;
}

export interface SyncAnswer {
  numbers: Float64Array;
  /** Valid until the next call. */
  bytes: Uint8Array<SharedArrayBuffer>;
}

const PATIENCE_MS = 60_000;
const NUMBERS = 3;
const HEAD_BYTES = 8;
const BYTES_AT = HEAD_BYTES + 8 * NUMBERS;

export const createMemory = (): Memory => new SharedArrayBuffer(BYTES_AT + BLOCK);

function partsOf(memory: Memory) {
  return {
    /** The number of the last answered call. */
    done: new Int32Array(memory, 0, 1),
    answer: {
      numbers: new Float64Array(memory, HEAD_BYTES, NUMBERS),
      bytes: new Uint8Array(memory, BYTES_AT),
    },
  };
}

/** The end that waits. The request goes as a message, and the answer comes through the memory. */
export function syncCaller<Question>(
  memory: Memory,
  patienceMs = PATIENCE_MS,
): (post: (request: SyncRequest<Question>) => void, question: Question) => SyncAnswer {
  const { done, answer } = partsOf(memory);
  let calls = 0;
  return (post, question) => {
    // An answer that nobody waited for any more must not be taken for this call's.
    waitFor(done, calls, patienceMs);
    calls += 1;
    post({ call: calls, question });
    waitFor(done, calls, patienceMs);
    if (answer.numbers[0] < 0)
      throw new PlatformError('missing', `not to be read: ${JSON.stringify(question)}`);
    return answer;
  };
}

/** The other end. `find` fills the memory's bytes, and gives the numbers, which are never negative. */
export function answerCall(memory: Memory, call: number, find: (bytes: Uint8Array) => number[]): void {
  const { done, answer } = partsOf(memory);
  try {
    answer.numbers.set(find(answer.bytes));
  } catch (error) {
    console.warn('a file can not be read', error);
    answer.numbers[0] = -1;
  }
  Atomics.store(done, 0, call);
  Atomics.notify(done, 0);
}

function waitFor(done: Int32Array, call: number, patienceMs: number): void {
  if (Atomics.load(done, 0) === call) return;
  const end = performance.now() + patienceMs;
  if (typeof document === 'undefined') {
    Atomics.wait(done, 0, call - 1, patienceMs);
  } else {
    // The page's main thread may not sleep.
    for (let turn = 1; Atomics.load(done, 0) !== call; turn++) {
      if (turn % 10_000 === 0 && performance.now() > end) break;
    }
  }
  if (Atomics.load(done, 0) !== call)
    throw new PlatformError('unavailable', 'the file reader does not answer');
}
