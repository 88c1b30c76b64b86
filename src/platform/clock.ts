import type { Unsubscribe } from './emitter';

export interface LongTask {
  /** Both in ms; the start on the scale of `nowMs`. */
  startTime: number;
  duration: number;
}

/** Monotonic microseconds: the one time base of the app, stamped on the main runtime. */
export function nowUs(): number {
  return Math.round(performance.now() * 1000);
}

/** High-resolution milliseconds for durations. A worker has another zero. */
export function nowMs(): number {
  return performance.now();
}

// A message channel, since nested timers wait at least 4 ms.
let turns: MessageChannel | null = null;
const waiting: { run: (() => void) | null }[] = [];

/** Runs in a later turn, after all queued promise continuations; other events get theirs in between. */
export function nextTurn(run: () => void): Unsubscribe {
  if (!turns) {
    turns = new MessageChannel();
    turns.port1.onmessage = () => waiting.shift()?.run?.();
  }
  const turn: { run: (() => void) | null } = { run };
  waiting.push(turn);
  turns.port2.postMessage(null);
  return () => {
    turn.run = null;
  };
}

/** Runs once, before the next drawing. A hidden page draws nothing. */
export function onFrame(run: () => void): Unsubscribe {
  const frame = requestAnimationFrame(() => run());
  return () => cancelAnimationFrame(frame);
}

const seesLongTasks = globalThis.PerformanceObserver?.supportedEntryTypes?.includes('longtask');

/** Reports what blocked the main thread for 50 ms and more. */
export const observeLongTasks: ((listener: (tasks: LongTask[]) => void) => Unsubscribe) | undefined =
  seesLongTasks
    ? listener => {
        const observer = new PerformanceObserver(entries =>
          listener(entries.getEntries().map(({ startTime, duration }) => ({ startTime, duration }))),
        );
        observer.observe({ type: 'longtask' });
        return () => observer.disconnect();
      }
    : undefined;
