/** Time since a moment of the wall clock. When that clock was set back, nobody knows: then all time has passed. */
export function elapsedMs(sinceMs: number, nowMs: number): number {
  return nowMs < sinceMs ? Number.POSITIVE_INFINITY : nowMs - sinceMs;
}
