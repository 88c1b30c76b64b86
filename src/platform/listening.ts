import type { Unsubscribe } from './emitter';

/** The wait goes in so many steps, of which a page that does something else misses one at most. */
const STEPS = 6;

/**
 * Runs after this time, when the page has also listened: a busy one hears of everything late, and of a plain timer's end
 * before that of what happened meanwhile.
 */
export function afterListening(ms: number, run: () => void): Unsubscribe {
  const stepMs = ms / STEPS;
  let left = STEPS;
  let timer: ReturnType<typeof setTimeout>;
  const wait = () => {
    const dueMs = performance.now() + stepMs;
    timer = setTimeout(() => {
      left--;
      // What came due in a long task has heard nothing. A page that is always busy must do with twice the steps.
      const isLate = performance.now() > dueMs + stepMs;
      if (left > 0 || (isLate && left > -STEPS)) wait();
      else run();
    }, stepMs);
  };
  wait();
  return () => clearTimeout(timer);
}

/**
 * The same for news of the phone's sensors, of which a hidden page hears nothing: the time runs anew whenever the page is
 * shown.
 */
export function afterWatching(ms: number, run: () => void): Unsubscribe {
  let stopListening = () => {};
  const begin = () => {
    stopListening();
    if (document.hidden) return;
    stopListening = afterListening(ms, () => {
      stop();
      run();
    });
  };
  const stop = () => {
    stopListening();
    document.removeEventListener('visibilitychange', begin);
  };
  document.addEventListener('visibilitychange', begin);
  begin();
  return stop;
}
