import { nextTurn } from '../platform/clock';

/** The one time source of the link: services never read a global clock, so a drive can run on virtual time. */
export interface Clock {
  /** Monotonic microseconds, the time base of adapter answers, CAN frames, fixes and motion samples. */
  nowUs(): number;
  /** Completes after that many milliseconds; a negative wait counts as 0. */
  sleep(ms: number): Promise<void>;
  /** Runs the callback on a later turn, after every continuation already queued. */
  later(callback: () => void): void;
}

export function createClock(nowUs: () => number): Clock {
  return {
    nowUs,
    sleep: ms => new Promise(resolve => setTimeout(resolve, Math.max(0, ms))),
    later: yieldMacrotask,
  };
}

/**
 * Runs the callback on a later turn of the event loop, after every continuation already queued.
 * A promise or React Native's `setImmediate` would come too early: both run within the current turn.
 */
export function yieldMacrotask(callback: () => void): void {
  nextTurn(callback);
}

/** Waits that can all be cut short at once, when what they wait for is no longer wanted. */
export class Waits {
  private readonly pending = new Set<() => void>();
  private over = false;

  constructor(private readonly clock: Clock) {}

  async sleep(ms: number): Promise<void> {
    if (this.over) return;
    await new Promise<void>(resolve => {
      const wake = () => {
        this.pending.delete(wake);
        resolve();
      };
      this.pending.add(wake);
      void this.clock.sleep(ms).then(wake);
    });
  }

  end(): void {
    this.over = true;
    for (const wake of [...this.pending]) wake();
  }
}
