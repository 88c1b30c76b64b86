import type { Unsubscribe } from './emitter';

/** A resting finger trembles by this many points. */
const STILL_PT = 10;
/** A busy page hears of touches late, but between two of so many steps. */
const STEPS = 6;

/** Where a finger is, at the time of the touch itself. */
export interface Touch {
  x: number;
  y: number;
  timeStamp: number;
}

/** Tells a finger that rests this long from one that taps or moves on, also where the page hears of all that late. */
export function watchHolds(ms: number, page: Window = window) {
  let held: { from: Touch; onHold(): void } | null = null;
  let stop = () => {};
  const forget = () => {
    stop();
    held = null;
  };
  const tell = () => {
    const { onHold } = held!;
    forget();
    onHold();
  };
  return {
    down(from: Touch, onHold: () => void) {
      forget();
      held = { from, onHold };
      stop = afterHearing(ms, tell, page);
    },
    move({ x, y }: Touch) {
      if (held && Math.hypot(x - held.from.x, y - held.from.y) > STILL_PT) forget();
    },
    up({ timeStamp }: Touch) {
      if (held && timeStamp - held.from.timeStamp >= ms) tell();
      else forget();
    },
    /** The finger is the browser's, or no longer alone. */
    forget,
  };
}

/** Runs after this time, when the page has heard what fingers did in it. */
export function afterHearing(ms: number, run: () => void, page: Window = window): Unsubscribe {
  let left = STEPS;
  let timer = 0;
  let frame = 0;
  const step = () => {
    // Browsers keep the moves of a finger until they draw.
    if (left === 0) frame = page.requestAnimationFrame(run);
    else timer = page.setTimeout(step, ms / STEPS);
    left--;
  };
  step();
  return () => {
    page.clearTimeout(timer);
    page.cancelAnimationFrame(frame);
  };
}
