import { EdgeFlag } from '../../../nav/mapmatch/graph/graphFormat';
import type { WayOn } from '../../../nav/mapmatch/graph/junction';
import type { RouteStart } from './snapping';

const { roundabout } = EdgeFlag;

/** Who turns by more has to slow down. */
const TURN_RAD = Math.PI / 4;
/** Cars take such a turn at this speed. */
const TURN_MPS = 20 / 3.6;
/** Nobody should have to brake harder for a turn. */
const BRAKE_MPS2 = 3;
/** The driver begins to brake so long after being told. */
const TOLD_S = 1.5;
/** A slower car may be about to turn. */
const MAY_TURN_MPS = 30 / 3.6;

/**
 * Within how many metres from the start of a route its driver can no longer turn off a road that goes on. Where the car
 * may be on one of two roads it is perhaps just leaving the other, and needs no telling.
 */
export function lateTurnM({ speedMps = 0 }: RouteStart, isOnOneRoad: boolean): number {
  if (speedMps <= MAY_TURN_MPS) return 0;
  const brakingM = (speedMps ** 2 - TURN_MPS ** 2) / (2 * BRAKE_MPS2);
  return isOnOneRoad ? speedMps * TOLD_S + brakingM : brakingM;
}

export function isTurn({ turnRad, flags }: Pick<WayOn, 'turnRad' | 'flags'>): boolean {
  return Math.abs(turnRad) >= TURN_RAD && (flags & roundabout) === 0;
}

/** Whether a driver who isn't told anything stays on the road there. */
export function goesOn({ turnRad, uTurn, againstOneway, restricted }: WayOn): boolean {
  return !uTurn && !againstOneway && !restricted && Math.abs(turnRad) < TURN_RAD;
}
