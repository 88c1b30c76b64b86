import type { FilterState } from './filterState';

/**
 * A particle put on a road from elsewhere has not driven that road: it counts as having turned just as the
 * car did, so that the next comparison neither rewards nor punishes it.
 */
export function neutralHistory({ cloud: { p }, car }: FilterState, i: number): void {
  p.anchorTurn[i] = p.roadTurn[i] - car.turnSinceComparedRad;
  p.straightTurn[i] = p.roadTurn[i] - car.turnSinceStraightRad;
}

/** A particle new to the cloud begins its history here. */
export function freshHistory({ cloud: { p } }: FilterState, i: number): void {
  p.anchorTurn[i] = p.roadTurn[i];
  p.straightTurn[i] = p.roadTurn[i];
}
