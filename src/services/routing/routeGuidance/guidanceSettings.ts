import { rad } from '../../../nav/geo/angle';
import type { LatLon } from '../../../nav/geo/frame';
import type { MapMatchState } from '../../../nav/mapmatch/particles/filterOutput';

export const DEFAULT_GUIDANCE = {
  /** Within this distance of the route the car is never off it. */
  offMinM: 40,
  /** An uncertain car is not off the route within this many times the radius of its uncertainty. */
  offAccuracyFactor: 1.5,
  /** The car is off the route for so long and so far before that is believed. */
  offHoldS: 4,
  offHoldM: 30,
  /** In place of `offHoldM`, while the car still has to reach the route for the first time. */
  joinHoldM: 200,
  /** In place of `offHoldM`, while the car stands: whoever pulls over after a missed turn waits for the new way. */
  waitHoldM: 5,
  /** A slower car stands. */
  standingMps: 1,
  /** The car is looked for this far behind and ahead of its last place on the route. */
  backM: 100,
  aheadM: 300,
  /** A place of the route counts as farther off by this share of its distance from where the car should be. */
  strayShare: 0.1,
  /** Slower than this, a heading says little. */
  headingMinSpeedMps: 3,
  /** How far the road may turn from the car's heading. */
  headingTolRad: rad(75),
  /** Farther turned, it counts as so much farther off for a slow car: that may be turning, or only seem to creep round a corner. */
  otherWayM: 12,
  /** A car this far from the road and getting farther by such a share of its way has missed the turn into it. */
  missedM: 12,
  missedShare: 0.2,
  /** The destination or a stop is reached within this distance of it. */
  arriveM: 30,
  /** The car arrives only with less than this left to drive: the road may pass close by long before its end. */
  arriveNearEndM: 300,
  /** A maneuver stays the next one until the car is this far beyond it. */
  passedM: 10,
  /** Two maneuvers this close are told together. */
  thenM: 120,
  /** A stop that was not reached is behind the car from here on. */
  passStopM: 100,
  /** While nothing is known of the car it may drive on as fast as this. */
  lostMps: 40,
  /** So long the dot has to know the way again: what the driver reads must not come and go. */
  sureHoldS: 2,
  /** Nor must it between the rare fixes of poor satellites: a dot that knew the way still does while it speaks from here on. */
  stillSureM: 520,
  /** A car that seems to be in two places for less is still where it was. */
  twoPlacesS: 3,
};

/** After a longer gap the speed says nothing about the way driven in between. */
export const LONGEST_GAP_S = 10;

export type GuidanceSettings = typeof DEFAULT_GUIDANCE;

export interface GuidanceFix extends LatLon {
  /** UTC. */
  tMs: number;
  accuracyM: number;
  /** Which way the car faces, also while it stands. */
  headingRad?: number;
  speedMps?: number;
  mapMatch?: MapMatchState;
  /** False for a plain satellite fix that may be jammed or spoofed. */
  reliable: boolean;
  /** From how many metres ahead on the dot can tell the driver of a place. */
  speaksFromM: number;
}
