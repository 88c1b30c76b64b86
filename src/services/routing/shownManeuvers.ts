import type { Maneuver } from './maneuver';
import { DEFAULT_GUIDANCE } from './routeGuidance/guidanceSettings';
import type { RouteSnapshot } from './routeSnapshot';

/** A maneuver as the driver reads of it. */
export interface ShownManeuver {
  maneuver: Maneuver;
  /** From the car. To a roundabout that the car is on, it is the way to the exit. */
  distanceM: number;
}

/** The maneuver to show, and the one after it where that follows soon; none without maneuvers. */
export function shownManeuvers({
  maneuvers = [],
  guidance,
}: Pick<RouteSnapshot, 'maneuvers' | 'guidance'>): ShownManeuver[] {
  // Until the plan has seen a position, the first maneuver after the departure comes next.
  const nextIndex = guidance?.nextIndex ?? Math.min(1, maneuvers.length - 1);
  const maneuver = maneuvers[nextIndex];
  if (!maneuver) return [];
  const next = { maneuver, distanceM: guidance?.toNextM ?? maneuver.atM };
  if (!guidance) return [next];

  // Guidance looks ahead from the entry of a roundabout on, but the driver there still counts its exits.
  const entered = maneuvers[nextIndex - 1];
  const toExitM = entered?.throughM ? entered.atM + entered.throughM - guidance.alongM : 0;
  if (toExitM > 0) {
    const isSoon = next.distanceM - toExitM <= DEFAULT_GUIDANCE.thenM;
    return [{ maneuver: entered, distanceM: toExitM }, ...(isSoon ? [next] : [])];
  }
  const then = maneuvers[guidance.thenIndex ?? -1];
  if (!then) return [next];
  const gapM = Math.max(0, then.atM - maneuver.atM);
  return [next, { maneuver: then, distanceM: next.distanceM + gapM }];
}
