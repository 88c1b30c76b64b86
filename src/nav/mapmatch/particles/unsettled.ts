import { findClusters } from './clusters';
import type { FilterState, Unsettled } from './filterState';
import { OtherPlaces } from './otherPlaces';
import { reachM } from './reach';

/** A car that pulled away in the last moment of the silence is so far from a cloud that still holds together. */
const LEAST_UNSURE_M = 12;
/** A start known better than this has no other road to mistake for the car's. */
const OWN_ROAD_M = 50;
/** By then the turns have told the right road from others like it. */
const SETTLED_AFTER_M = 3000;

/**
 * While nobody knew the car's speed the cloud has spread over all roads that it may have taken. Now the next turns gather it
 * soon, but in a town of blocks often on a road that only looks like the car's.
 */
export function endSilence(s: FilterState): void {
  rememberOthers(s, beUnsettled(s, LEAST_UNSURE_M));
}

/** The cloud has started round a pose that nothing has confirmed. */
export function startUnsettled(s: FilterState, sigmaM: number): void {
  const unsettled = beUnsettled(s, sigmaM);
  if (sigmaM > OWN_ROAD_M) rememberOthers(s, unsettled);
}

function beUnsettled(s: FilterState, wideM: number): Unsettled {
  const leastM = s.unsettled ? Math.max(wideM, left(s, s.unsettled) * s.unsettled.leastM) : wideM;
  s.unsettled = { leastM, atM: s.car.distanceM, elsewhere: s.unsettled?.elsewhere ?? null };
  return s.unsettled;
}

/** What is remembered from an earlier time stays while it reaches farther: the cloud may have gathered wrongly since. */
function rememberOthers(s: FilterState, unsettled: Unsettled): void {
  const [heaviest] = findClusters(s);
  if (!heaviest) return;
  const { e, n } = heaviest;
  const rememberedM = unsettled.elsewhere?.reachM(e, n) ?? 0;
  if (rememberedM < reachM(s.cloud.p, e, n)) unsettled.elsewhere = new OtherPlaces(s.cloud.p);
}

/** A satellite fix has told where the car is. */
export function settle(s: FilterState): void {
  s.unsettled = null;
}

/** Somebody has told where the car is. */
export function forgetOthers({ unsettled }: FilterState): void {
  if (unsettled) unsettled.elsewhere = null;
}

/** How far from a place the car may at least be, whatever the cloud looks like. */
export function unsettledM(s: FilterState, e: number, n: number): number {
  const { unsettled } = s;
  if (!unsettled) return 0;
  return left(s, unsettled) * Math.max(unsettled.leastM, unsettled.elsewhere?.reachM(e, n) ?? 0);
}

function left({ car }: FilterState, { atM }: Unsettled): number {
  return Math.max(0, 1 - (car.distanceM - atM) / SETTLED_AFTER_M);
}
