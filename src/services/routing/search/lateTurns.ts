import { EdgeFlag } from '../../../nav/mapmatch/graph/graphFormat';
import type { WayOn } from '../../../nav/mapmatch/graph/junction';
import type { Maneuver, ManeuverKind } from '../maneuver';
import type { GuidanceStep } from '../routeSnapshot';
import type { RouteStart } from './snapping';

const { roundabout } = EdgeFlag;

/** Who turns by more has to slow down. */
const TURN_RAD = Math.PI / 4;
/** Cars take such a turn at this speed. */
const TURN_MPS = 20 / 3.6;
/** Nobody should have to brake harder for a turn. */
const BRAKE_MPS2 = 3;
/** The driver begins to brake so long after being told. */
const TOLD_S = 2;
/** A slower car may be about to turn. */
const MAY_TURN_MPS = 30 / 3.6;

/**
 * Within how many metres from the start of a route its driver can no longer turn off a road that goes on. Where the car
 * may be on one of two roads it is perhaps just leaving the other, and needs no telling.
 */
export function lateTurnM({ speedMps = 0 }: RouteStart, isOnOneRoad: boolean): number {
  if (speedMps <= MAY_TURN_MPS) return 0;
  return isOnOneRoad ? speedMps * TOLD_S + brakingM(speedMps) : brakingM(speedMps);
}

/** Whether the driver of a car at this speed can still be told of the next maneuver, and follow it. */
export function isInTime(
  maneuvers: readonly Maneuver[],
  { nextIndex, toNextM }: Pick<GuidanceStep, 'nextIndex' | 'toNextM'>,
  speedMps?: number,
): boolean {
  return toNextM >= lastWordM(maneuvers[nextIndex], speedMps);
}

/** Nearer to a maneuver there is no time for words, and for braking after them. */
function lastWordM({ kind, turnRad }: Maneuver, speedMps = 0): number {
  if (speedMps <= TURN_MPS) return 0;
  if (ON_THE_SPOT.has(kind)) return kind === 'roundabout' ? brakingM(speedMps) : 0;
  return speedMps * TOLD_S + (Math.abs(turnRad) < TURN_RAD ? 0 : brakingM(speedMps));
}

/** What a driver can follow also when it is told on the spot. */
export const ON_THE_SPOT: ReadonlySet<ManeuverKind> = new Set(['roundabout', 'u-turn', 'stop', 'arrive']);

function brakingM(speedMps: number): number {
  return (speedMps ** 2 - TURN_MPS ** 2) / (2 * BRAKE_MPS2);
}

export function isTurn({ turnRad, flags }: Pick<WayOn, 'turnRad' | 'flags'>): boolean {
  return Math.abs(turnRad) >= TURN_RAD && (flags & roundabout) === 0;
}

/** Whether a driver who isn't told anything stays on the road there. */
export function goesOn({ turnRad, uTurn, againstOneway, restricted }: WayOn): boolean {
  return !uTurn && !againstOneway && !restricted && Math.abs(turnRad) < TURN_RAD;
}
