import type { Steps } from '../../nav/search/steps';
import { nowMs } from '../../platform/clock';
import type { Unsubscribe } from '../../platform/emitter';

export interface Pace {
  /** For so long the page waits at a time, or for one step that takes longer. */
  busyMs: number;
  pauseMs: number;
}

/** Runs steps to their end and lets fingers and pictures in between. Returns what gives them up. */
export function runInTurns<Result>(
  steps: Steps<Result>,
  { busyMs, pauseMs }: Pace,
  whenDone: (result: Result) => void,
): Unsubscribe {
  let timer: ReturnType<typeof setTimeout>;
  const goOn = () => {
    const until = nowMs() + busyMs;
    do {
      const { done, value } = steps.next();
      if (done) {
        whenDone(value);
        return;
      }
    } while (nowMs() < until);
    timer = setTimeout(goOn, pauseMs);
  };
  goOn();
  return () => clearTimeout(timer);
}
