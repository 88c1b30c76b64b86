import { dropAlternatives } from './alternatives';
import { cancelAllJobs } from './jobs';
import { cancelPlan } from './planSearch';
import { closeRoads } from './routerRoads';
import type { RouteState } from './routeState';
import { km } from './routeTexts';
import { forgetRoute, isFresh } from './savedRoute';

/** An arrived route stays on the screen for this long. */
const ARRIVED_MS = 60_000;

/** An app that is awake hears of the position all the time. The monotonic clock may stand while the phone sleeps. */
const ASLEEP_US = 60e6;

/**
 * Ends a route that the phone has slept over with the app open, as a restart would. The clock alone doesn't tell: it may have
 * been wrong until now.
 */
export function endIfSleptOver(s: RouteState): void {
  const { deps, savedAt, heardUs } = s;
  const hasSlept = deps.nowUs() - heardUs >= ASLEEP_US;
  if (hasSlept && !isFresh(savedAt, deps.now())) endRoute(s, true);
}

/** Ends the route. With `clear` it is not resumed after a restart of the app either. */
export function endRoute(s: RouteState, clear: boolean): void {
  const { deps, route } = s;
  s.unsubscribe();
  if (clear) {
    forgetRoute(deps.store);
    const step = route?.guidance.step;
    deps.note(`route stop${step ? ` at ${km(step.alongM)} of ${km(route!.plan.lengthM)}` : ''}`);
  }
  s.ended = true;
  cancelPlan(s);
  dropAlternatives(s);
  cancelAllJobs(s);
  s.cancelArrival?.();
  closeRoads(s);
  deps.onRoute?.(null);
  s.onChange();
}

/** Lets the driver see that this is the place, then ends the route. */
export function arrive(s: RouteState): void {
  if (s.cancelArrival) return;
  // Many a driver closes the app here, and will open it to go somewhere else.
  forgetRoute(s.deps.store);
  dropAlternatives(s);
  s.cancelArrival = s.deps.defer(() => {
    s.cancelArrival = null;
    // The driver is being led on, for instance to a car park, or still looks for one: the next position asks again.
    if (!s.planning && !s.snapshot.along) endRoute(s, true);
  }, ARRIVED_MS);
}

/** Whoever had arrived is on the way again. */
export function leaveArrival(s: RouteState): void {
  s.cancelArrival?.();
  s.cancelArrival = null;
}
