import { DRIVER_WORD_M } from '../../../nav/mapmatch/navigator/config';
import type { ShownPosition } from '../../position/shownPosition';
import type { GuidanceStep, PlanReason } from '../routeSnapshot';
import type { RouteState } from './routeState';

const FIRST_WAIT_MS = 10_000;
const LONGEST_WAIT_MS = 160_000;
/** Who leaves a new plan within this time, and without having followed it, does not want it. */
const IGNORED_WITHIN_MS = 60_000;
/** Who has driven so far along a plan has followed it. */
const FOLLOWED_M = 100;

/** Counts a plan that is about to be searched for. True when the driver keeps to a way of their own. */
export function countPlan(s: RouteState, reason: PlanReason, nowMs: number): boolean {
  holdTimesInPast(s, nowMs);
  const { pace } = s;
  const hasFollowed = pace.followedM >= FOLLOWED_M;
  const wasIgnored =
    pace.offSince !== null && pace.offSince - pace.lastPlanAt < IGNORED_WITHIN_MS && !hasFollowed;
  const isOwnWay = reason === 'off-route' && pace.lastReason === 'off-route' && !hasFollowed;
  pace.streak = reason === 'off-route' && wasIgnored ? pace.streak + 1 : 0;
  pace.lastReason = reason;
  pace.lastPlanAt = nowMs;
  pace.offSince = null;
  pace.followedM = 0;
  return isOwnWay;
}

/** Takes note of how the driver takes to the newest plan. */
export function watchPace(s: RouteState, { state, alongM }: GuidanceStep): void {
  if (s.planning) return;
  if (state === 'on') s.pace.followedM = Math.max(s.pace.followedM, alongM);
  if (state === 'off') s.pace.offSince ??= s.deps.now();
}

export function hasFollowed({ pace }: RouteState): boolean {
  return pace.followedM >= FOLLOWED_M;
}

/** Whether the route may be planned anew now that the car has left it: each time that is in vain the wait doubles. */
export function mayReplan(s: RouteState, position: ShownPosition): boolean {
  const { mapMatch, parkedOffRoad, sinceDriverM = Number.POSITIVE_INFINITY } = position;
  // Off every road there is nothing to plan from, unless the driver or a parked car says that this is no mistake.
  if (mapMatch === 'offroad' && !parkedOffRoad && sinceDriverM >= DRIVER_WORD_M) return false;
  const nowMs = s.deps.now();
  holdTimesInPast(s, nowMs);
  const { lastPlanAt, refusedAt, streak } = s.pace;
  const waitMs = Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** streak);
  return nowMs - lastPlanAt >= waitMs && nowMs - refusedAt >= FIRST_WAIT_MS;
}

/** A clock set back must not make the wait longer. */
function holdTimesInPast({ pace }: RouteState, nowMs: number): void {
  pace.lastPlanAt = Math.min(pace.lastPlanAt, nowMs);
  pace.refusedAt = Math.min(pace.refusedAt, nowMs);
  if (pace.offSince !== null) pace.offSince = Math.min(pace.offSince, nowMs);
}
