/*
 * Moves a shown value to its target frame by frame, easing in and out; a ref keeps the latest
 * value for the next glide to start from.
 */
import { useEffect, useRef, useState } from 'react';
import { nowMs, onFrame } from '../../../platform/clock';

/** Glides to each new target from the value that is shown just then. */
export function useTween(target: number, durationMs = 900): number {
  const [value, setValue] = useState(target);
  const shown = useRef(target);
  useEffect(() => {
    const from = shown.current;
    if (from === target) return;
    const startMs = nowMs();
    let end = () => {};
    const step = () => {
      const share = Math.min(1, (nowMs() - startMs) / durationMs);
      // Both halves meet at 0.5: a share of 0.25 gives 0.125, and 0.75 gives 0.875.
      const eased = share < 0.5 ? 2 * share ** 2 : 1 - (2 - 2 * share) ** 2 / 2;
      shown.current = from + (target - from) * eased;
      setValue(shown.current);
      if (share < 1) end = onFrame(step);
    };
    end = onFrame(step);
    return () => end();
  }, [target, durationMs]);
  return value;
}
