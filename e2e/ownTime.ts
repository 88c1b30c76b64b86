/**
 * For `page.addInitScript`: time passes in the page only as far as it gets to work. On a busy machine a car that drives by
 * the clock would otherwise be past the turn before the app has seen it.
 */
export function keepOwnTime(): void {
  const TICK_MS = 20;
  /** A tick that comes later than that finds that no more time has passed. */
  const LONGEST_TICK_MS = 2 * TICK_MS;
  const now = performance.now.bind(performance);
  const frame = requestAnimationFrame;
  const utcAheadMs = Date.now() - now();
  let tickedMs = now();
  let ownMs = tickedMs;
  performance.now = () => ownMs + Math.min(now() - tickedMs, LONGEST_TICK_MS);
  Date.now = () => Math.round(utcAheadMs + performance.now());
  globalThis.requestAnimationFrame = draw => frame(() => draw(performance.now()));
  setInterval(() => {
    ownMs = performance.now();
    tickedMs = now();
  }, TICK_MS);
}
