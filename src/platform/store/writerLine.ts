import type { Change, FromWriter, Question, ToWriter } from './messages';

/** A writer that can go on needs no such time for a single change. */
const STALL_MS = 300;

type Heard = Exclude<FromWriter, { answer: number } | { full: boolean }>;

/** The page's way to the writer, which does everything in the order in which it was told. */
export class WriterLine {
  /** The disk has no room left. */
  isFull = false;
  /** How many changes the writer has done: it counts in memory that the page can look into. */
  private readonly done = new Int32Array(new SharedArrayBuffer(4));
  private told = 0;
  private asked = 0;
  private readonly waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();

  constructor(
    private readonly worker: Worker,
    hear: (message: Heard) => void,
  ) {
    worker.onmessage = ({ data }: MessageEvent<FromWriter>) => {
      if ('full' in data) this.isFull = data.full;
      else if ('answer' in data) this.settle(data);
      else hear(data);
    };
  }

  open(): Promise<unknown> {
    return this.ask({ open: this.done });
  }

  /** Gives the number of the change, for `isDone`. */
  tell(change: Change): number {
    this.worker.postMessage(change satisfies ToWriter, 'write' in change ? [change.write.buffer] : []);
    this.told += 1;
    return this.told;
  }

  ask(question: Question): Promise<unknown> {
    this.asked += 1;
    const ask = this.asked;
    this.worker.postMessage({ ask, question } satisfies ToWriter);
    return new Promise((resolve, reject) => this.waiting.set(ask, { resolve, reject }));
  }

  isDone(change = this.told): boolean {
    return Atomics.load(this.done, 0) >= change;
  }

  /** Has the page stand still until all is done. False: the writer doesn't get on, as in Safari, where it may need the page. */
  wait(): boolean {
    let last = -1;
    let lastMs = 0;
    while (!this.isDone()) {
      const done = Atomics.load(this.done, 0);
      const nowMs = performance.now();
      if (done !== last) [last, lastMs] = [done, nowMs];
      else if (nowMs - lastMs > STALL_MS) return false;
    }
    return true;
  }

  /** Resolves when all that was told is done, and what failed of it has been heard. */
  async settled(): Promise<void> {
    await this.ask({ settled: true });
  }
  private settle({ answer, value, failure }: Extract<FromWriter, { answer: number }>): void {
    const asker = this.waiting.get(answer);
    this.waiting.delete(answer);
    if (failure) asker?.reject(new DOMException(failure.message, failure.name));
    else asker?.resolve(value);
  }
}
