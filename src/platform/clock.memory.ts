import type { LongTask } from './clock';
import { Emitter, type Unsubscribe } from './emitter';

const longTasks = new Emitter<[LongTask[]]>();
let stoppedUs: number | null = null;

/** Runs with `performance.now()`, which vitest's fake timers move, until a test stops it. */
export const fake = {
  /** Stops the clock at this time; null lets it run again. */
  setUs(us: number | null) {
    stoppedUs = us;
  },
  /** Moves the stopped clock. */
  advanceUs(us: number) {
    stoppedUs = nowUs() + us;
  },
  reportLongTasks: (tasks: LongTask[]) => longTasks.emit(tasks),
  reset() {
    stoppedUs = null;
  },
};

export function nowUs(): number {
  return stoppedUs ?? Math.round(performance.now() * 1000);
}

export function atUs(timeStamp: number): number {
  return Math.round(timeStamp * 1000);
}

export function nowMs(): number {
  return nowUs() / 1000;
}

export function nextTurn(run: () => void): Unsubscribe {
  const timer = setTimeout(run, 0);
  return () => clearTimeout(timer);
}

export function onFrame(run: () => void): Unsubscribe {
  const timer = setTimeout(run, 16);
  return () => clearTimeout(timer);
}

export const observeLongTasks: ((listener: (tasks: LongTask[]) => void) => Unsubscribe) | undefined =
  longTasks.on;
