import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import type { Maneuver, ManeuverKind } from '../maneuver';
import { MeasuredLine } from '../measuredLine';
import type { RoutePlan } from '../routePlan';

const frame = new LocalFrame({ lat: 50.45, lon: 30.52 });

/** The place so many metres east and north of a fixed one. */
export function place(eastM: number, northM = 0): LatLon {
  return frame.toCoordinate(eastM, northM);
}

/** A plan along a line of places, at 10 m/s, without any roads under it. */
export function planThrough(
  points: [eastM: number, northM: number][],
  more: Partial<RoutePlan> = {},
): RoutePlan {
  const coordinates = points.map(([e, n]) => place(e, n));
  const { lengthM } = new MeasuredLine({ coordinates, lengthM: 0 });
  return { legs: [], lengthM, durationS: lengthM / 10, coordinates, offRoadM: { start: 0, end: 0 }, ...more };
}

export function maneuversAt(plan: RoutePlan, atM: number[]): Maneuver[] {
  const told = (kind: ManeuverKind, at: number) => ({ kind, atM: at, ...place(0), turnRad: 0 });
  return [told('depart', 0), ...atM.map(at => told('right', at)), told('arrive', plan.lengthM)];
}
