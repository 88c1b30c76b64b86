import type { FilterState } from './state';

/** How far the car has turned over the last `windowM`. */
export function turnOver(s: FilterState, windowM: number): number {
  return s.recentTurns.length === 0 ? 0 : s.turnRad - s.recentTurns.turnAt(s.distanceM - windowM);
}

/** False also while too little was driven to tell. */
export function isStraight(s: FilterState): boolean {
  const { straightWindowM, straightTurnRad } = s.config;
  if (s.recentTurns.length === 0 || s.recentTurns.oldestM > s.distanceM - straightWindowM) return false;
  return Math.abs(turnOver(s, straightWindowM)) < straightTurnRad;
}

/** Turns are compared from here on. */
export function setAnchor(s: FilterState): void {
  s.anchorM = s.distanceM;
  s.anchorTurnRad = s.turnRad;
  s.anchorVar = s.turnVarSum;
}

export function setStraight(s: FilterState): void {
  s.straightM = s.distanceM;
  s.straightTurnRad = s.turnRad;
}

/**
 * A particle put on a road from elsewhere has not driven that road: it counts as having turned just as the
 * car did, so that the next comparison neither rewards nor punishes it.
 */
export function neutralHistory(s: FilterState, i: number): void {
  s.p.anchorTurn[i] = s.p.roadTurn[i] - (s.turnRad - s.anchorTurnRad);
  s.p.straightTurn[i] = s.p.roadTurn[i] - (s.turnRad - s.straightTurnRad);
}

/** A particle new to the cloud begins its history here. */
export function freshHistory(s: FilterState, i: number): void {
  s.p.anchorTurn[i] = s.p.roadTurn[i];
  s.p.straightTurn[i] = s.p.roadTurn[i];
}
