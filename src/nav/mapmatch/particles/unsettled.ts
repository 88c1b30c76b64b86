import { findClusters } from './clusters';
import { reachM } from './reach';
import type { FilterState } from './state';

/** Some clouds gather on a wrong road, which lies about so far from the right one. */
const STAYS_UNSURE = 0.6;
/** The same when the car may also have turned unseen. */
const TURNED_UNSEEN = 1;
const JUST_NOW_M = 100;
/** A car that pulled away in the last moment of the silence is so far from a cloud that still holds together. */
const LEAST_UNSURE_M = 12;
/** By then the turns have told the right road from others like it. */
const SETTLED_AFTER_M = 3000;

/**
 * While nobody knew the car's speed the cloud has spread over all roads that it may have taken. Now the next turns gather it
 * soon, but in a town of blocks often on a road that only looks like the car's.
 */
export function endSilence(s: FilterState): void {
  const [heaviest] = findClusters(s);
  if (!heaviest) return;
  const share = s.car.distanceM - s.car.lastYawUnknownM < JUST_NOW_M ? TURNED_UNSEEN : STAYS_UNSURE;
  beUnsettled(s, Math.max(LEAST_UNSURE_M, share * reachM(s.p, heaviest.e, heaviest.n)));
}

/** From here on the car may be so far from where the cloud gathers. */
export function beUnsettled(s: FilterState, wideM: number): void {
  s.unsettled = { reachM: Math.max(unsettledM(s), wideM), atM: s.car.distanceM };
}

/** A satellite fix has told where the car is. */
export function settle(s: FilterState): void {
  s.unsettled = null;
}

/** The least distance by which the car may be elsewhere, whatever the cloud looks like. */
export function unsettledM({ unsettled, car }: FilterState): number {
  if (!unsettled) return 0;
  return unsettled.reachM * Math.max(0, 1 - (car.distanceM - unsettled.atM) / SETTLED_AFTER_M);
}
