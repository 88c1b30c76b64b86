import type { Unsubscribe } from './emitter';

/** A repeating timer. In a hidden page it comes late, and makes up for nothing that it missed. */
export function every(ms: number, run: () => void): Unsubscribe {
  const timer = setInterval(run, ms);
  return () => clearInterval(timer);
}
