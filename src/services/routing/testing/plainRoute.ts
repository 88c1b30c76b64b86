import type { GuidanceStep, RouteSnapshot } from '../routeSnapshot';

/** A route under way as the route service tells it, for those who only show it. */
export function plainRoute({
  destination,
  ...more
}: Partial<RouteSnapshot> & Pick<RouteSnapshot, 'destination'>): RouteSnapshot {
  return {
    destination,
    stops: [],
    status: 'active',
    planId: 1,
    planReason: 'new',
    replanning: false,
    ...more,
  };
}

/** The car on its route, without any stops. */
export function plainGuidance({
  progressAt,
  ...more
}: Partial<GuidanceStep> & Pick<GuidanceStep, 'progressAt'>): GuidanceStep {
  return {
    state: 'on',
    progressAt,
    alongM: 0,
    offM: 0,
    remainingM: 0,
    remainingS: 0,
    nextStop: null,
    toStopM: 0,
    toStopS: 0,
    reachedStops: [],
    passedStops: [],
    nextIndex: 0,
    toNextM: 0,
    isTakingNext: false,
    thenIndex: null,
    passedIndex: 0,
    ...more,
  };
}
