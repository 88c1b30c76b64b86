/** How long the work takes, in milliseconds. */
export function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

export function repeat(times: number, work: () => unknown): void {
  for (let i = 0; i < times; i++) work();
}
