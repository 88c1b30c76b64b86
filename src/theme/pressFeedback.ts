export const PRESS_IN_MS = 80;
/** A tap keeps its pressed look this long at least, counted from the touch. */
export const PRESS_HOLD_MS = 150;
export const PRESS_OUT_MS = 220;

/** Starts moving the look towards 0 (at rest) or 1 (pressed), and stops what moved it before. */
export type AnimatePress = (target: 0 | 1, durationMs: number, delayMs: number) => void;

/**
 * The timing of one pressable's look. A finger that slides away brings no press: its look is let go at once.
 * `defer` must wait until the press that belongs to a release has been reported.
 */
export function pressFeedback(
  nowMs: () => number,
  animate: AnimatePress,
  defer: (run: () => void) => void = queueMicrotask,
) {
  let pressedInAt = 0;
  let touched = false;
  let pressed = false;
  return {
    pressIn() {
      pressedInAt = nowMs();
      touched = true;
      pressed = false;
      animate(1, PRESS_IN_MS, 0);
    },
    press() {
      pressed = true;
    },
    pressOut() {
      touched = false;
      defer(() => {
        // A quick second touch has its own look by now.
        if (!touched) animate(0, PRESS_OUT_MS, pressed ? holdLeft(pressedInAt, nowMs()) : 0);
      });
    },
  };
}

export function holdLeft(pressedInAt: number, now: number): number {
  return Math.max(0, Math.min(PRESS_HOLD_MS, PRESS_HOLD_MS - (now - pressedInAt)));
}
