import type { RouteState } from './routeState';

/** How long one slice of a search may hold up the page: while a route is driven the map must not stutter. */
const SLICE_MS = { waiting: 32, driving: 8 };
const FEWEST_STATES = 200;
const MOST_STATES = 50_000;

/** The share of a search that fits into one slice. */
export function statesPerSlice({ snapshot, memory }: RouteState): number {
  const sliceMs = snapshot.status === 'active' ? SLICE_MS.driving : SLICE_MS.waiting;
  return Math.min(MOST_STATES, Math.max(FEWEST_STATES, Math.round(memory.statesPerMs * sliceMs)));
}

/** Runs one slice. One that left work over has told how fast the searches run. */
export function runSlice<Result extends { status: string }>(
  s: RouteState,
  run: (states: number) => Result,
): Result {
  const states = statesPerSlice(s);
  const startUs = s.deps.nowUs();
  const result = run(states);
  const usedMs = Math.max(0.5, (s.deps.nowUs() - startUs) / 1000);
  if (result.status === 'more') s.memory.statesPerMs = states / usedMs;
  return result;
}
