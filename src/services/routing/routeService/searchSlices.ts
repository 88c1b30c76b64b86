import type { RouteState } from './routeState';

/** How long one slice of a search may hold up the page: neither the map nor a finger is to wait. */
const SLICE_MS = 8;
/** The clock is asked after so many states. Each of them may need roads that have yet to be read. */
const STATES_AT_ONCE = 25;
/** On a clock that stands still. */
const MOST_STATES = 50_000;

/** Runs a search, some states at a time, until the slice is over or `goesOn` says no. Gives the last result. */
export function runSlice<Result>(
  { deps }: Pick<RouteState, 'deps'>,
  run: (states: number) => Result,
  goesOn: (result: Result) => boolean,
): Result {
  const endUs = deps.nowUs() + 1000 * SLICE_MS;
  for (let states = STATES_AT_ONCE; ; states += STATES_AT_ONCE) {
    const result = run(STATES_AT_ONCE);
    if (!goesOn(result) || deps.nowUs() >= endUs || states >= MOST_STATES) return result;
  }
}
