import { cutLine, lineThrough, nearestOnLine, type Point, type RouteLine } from './flatRouteLine';

export interface SpliceLimits {
  /** How near the old route the new one has to begin. */
  reachM: number;
  /** How much of the old one to keep behind the car, and how far behind it the new one may begin. */
  backM: number;
  /** How near the new line a car beyond the old one has to be. */
  joinM: number;
}

/**
 * A planner lays the new route from where the car is on the roads, which is no place to begin with: the car's
 * last turns lie behind it. So the new route goes on from a piece of the old one. Gives the line with the car's
 * distance along it; null when the new route begins elsewhere.
 */
export function splice(
  old: RouteLine,
  next: readonly Point[],
  car: { e: number; n: number; alongM: number },
  { reachM, backM, joinM }: SpliceLimits,
): { line: RouteLine; alongM: number } | null {
  const meeting = nearestOnLine(old, ...next[0], reachM);
  if (!meeting || meeting.alongM < car.alongM - backM) return null;
  const fromM = Math.max(0, Math.min(car.alongM, meeting.alongM) - backM);
  const line = lineThrough([...cutLine(old, fromM, meeting.alongM), ...next]);
  if (car.alongM <= meeting.alongM) return { line, alongM: car.alongM - fromM };
  const here = nearestOnLine(line, car.e, car.n, joinM);
  return { line, alongM: here?.alongM ?? meeting.alongM - fromM };
}
