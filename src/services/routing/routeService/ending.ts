import type { LatLon } from '../../../nav/geo/frame';
import { haversineM } from '../../../nav/geo/geodesy';
import type { ShownPosition } from '../../position/shownPosition';
import { dropAlternatives } from './alternatives';
import { isStanding } from './carPosition';
import { cancelAllJobs } from './jobs';
import { cancelPlan } from './planSearch';
import { closeRoads } from './routerRoads';
import { drivenM, type RouteState } from './routeState';
import { km } from './routeTexts';
import { forgetRoute, isFresh, type SavedRoute } from './savedRoute';

/** An arrived route stays on the screen for this long. */
const ARRIVED_MS = 60_000;

/** Who has stood for so long this near to the destination found no nearer place to park. */
const PARKED_MS = 600_000;
const PARKED_WITHIN_M = 150;

/** An app that is awake hears of the position all the time. The monotonic clock may stand while the phone sleeps. */
const ASLEEP_US = 60e6;

/** Whether the car is parked at the end of its route, though a few houses away. */
export function isParkedAtEnd(s: RouteState, position: ShownPosition): boolean {
  const { stops, destination } = s.snapshot;
  // Who set out near the end, and comes back to it by a stop, has stood here before the drive.
  if (stops.length > 0 || !isStanding(position)) return false;
  const isNear = s.stand.lastedMs(destination, PARKED_WITHIN_M) >= PARKED_MS;
  // Others take their time before they set out.
  return isNear && drivenM(s) > PARKED_WITHIN_M;
}

/** Whether the car was left there, on a route that the last run of the app left behind. */
export function wasLeftAt(
  place: LatLon,
  { savedAt }: Pick<SavedRoute, 'savedAt'>,
  position: ShownPosition,
  nowMs: number,
): boolean {
  const isNear = haversineM(position, place) <= PARKED_WITHIN_M;
  return isNear && isStanding(position) && nowMs - savedAt >= PARKED_MS;
}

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
    // The driver is being led on, for instance to a car park.
    if (!s.planning) endRoute(s, true);
  }, ARRIVED_MS);
}

/** Whoever had arrived is on the way again. */
export function leaveArrival(s: RouteState): void {
  s.cancelArrival?.();
  s.cancelArrival = null;
}
