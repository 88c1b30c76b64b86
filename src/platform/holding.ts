import { afterListening } from './listening';

/** A resting finger trembles by this many points. */
const STILL_PT = 10;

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
  let frame = 0;
  const forget = () => {
    stop();
    page.cancelAnimationFrame(frame);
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
      // Browsers keep the moves of a finger until they draw.
      stop = afterListening(ms, () => {
        frame = page.requestAnimationFrame(tell);
      });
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
