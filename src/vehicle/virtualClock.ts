import { type Clock, yieldMacrotask } from './linkClock';

/**
 * A clock for code that waits for one thing at a time: a sleep moves the time on at once.
 * Where several sleepers overlap, only `SimulatedTime` keeps their order.
 */
export class VirtualClock implements Clock {
  private timeUs: number;

  constructor(startUs = 1_000_000) {
    this.timeUs = startUs;
  }

  nowUs = (): number => this.timeUs;

  sleep = (ms: number): Promise<void> => {
    this.advance(Math.max(0, ms));
    return new Promise(resolve => yieldMacrotask(resolve));
  };

  later = yieldMacrotask;

  advance(ms: number): void {
    this.timeUs += ms * 1000;
  }
}

interface Sleeper {
  dueUs: number;
  seq: number;
  wake: () => void;
}

/**
 * Simulated time for whole drives, in Node: `run` wakes the sleepers one by one in the order they are due and
 * lets everything each of them sets off settle before the next, so ten minutes pass in a moment.
 */
export class SimulatedTime implements Clock {
  private timeUs: number;
  private seq = 0;
  /** A binary heap, the earliest sleeper first. */
  private readonly sleepers: Sleeper[] = [];
  private readonly deferred: (() => void)[] = [];

  constructor(startUs = 1_000_000) {
    this.timeUs = startUs;
  }

  nowUs = (): number => this.timeUs;

  /** The wall clock of the simulation, in milliseconds. */
  nowMs = (): number => 1_700_000_000_000 + Math.round(this.timeUs / 1000);

  sleep = (ms: number): Promise<void> => new Promise(resolve => this.at(ms, resolve));

  later = (callback: () => void): void => {
    this.deferred.push(callback);
  };

  /** A repeating timer, as the platform has it; returns its end. */
  every = (ms: number, run: () => void): (() => void) => {
    let going = true;
    const again = () => {
      if (!going) return;
      this.at(ms, again);
      run();
    };
    this.at(ms, again);
    return () => {
      going = false;
    };
  };

  /** Lets that much time pass. */
  async run(ms: number): Promise<void> {
    const endUs = this.timeUs + ms * 1000;
    await this.settle();
    for (let next = this.sleepers[0]; next && next.dueUs <= endUs; next = this.sleepers[0]) {
      this.pop();
      this.timeUs = Math.max(this.timeUs, next.dueUs);
      next.wake();
      await this.settle();
    }
    this.timeUs = endUs;
  }

  /** Lets time pass while nothing can run, as in a page that sleeps. */
  skip(ms: number): void {
    this.timeUs += ms * 1000;
  }

  /** Lets time pass until the condition holds; fails when it never does within the limit. */
  async until(holds: () => boolean, limitMs: number, what = 'the condition'): Promise<void> {
    const endUs = this.timeUs + limitMs * 1000;
    await this.settle();
    while (!holds()) {
      const next = this.sleepers[0];
      if (!next || next.dueUs > endUs) throw new Error(`${what} did not come within ${limitMs} ms`);
      await this.run(Math.max(0, next.dueUs - this.timeUs) / 1000);
    }
  }

  /** Waits until nothing goes on without time passing. */
  private async settle(): Promise<void> {
    for (;;) {
      await new Promise(resolve => setImmediate(resolve));
      const next = this.deferred.shift();
      if (!next) return;
      next();
    }
  }

  private at(ms: number, wake: () => void): void {
    const heap = this.sleepers;
    // Rounded up: a wait for a part of a microsecond must still move the time on.
    const entry = { dueUs: this.timeUs + Math.ceil(Math.max(0, ms) * 1000), seq: this.seq++, wake };
    let i = heap.length;
    while (i > 0) {
      const parent = (i - 1) >> 1;
      if (!isEarlier(entry, heap[parent])) break;
      heap[i] = heap[parent];
      i = parent;
    }
    heap[i] = entry;
  }

  private pop(): void {
    const heap = this.sleepers;
    const last = heap.pop()!;
    if (heap.length === 0) return;
    let i = 0;
    for (;;) {
      let child = 2 * i + 1;
      if (child >= heap.length) break;
      if (child + 1 < heap.length && isEarlier(heap[child + 1], heap[child])) child++;
      if (!isEarlier(heap[child], last)) break;
      heap[i] = heap[child];
      i = child;
    }
    heap[i] = last;
  }
}

function isEarlier(a: Sleeper, b: Sleeper): boolean {
  return a.dueUs < b.dueUs || (a.dueUs === b.dueUs && a.seq < b.seq);
}
