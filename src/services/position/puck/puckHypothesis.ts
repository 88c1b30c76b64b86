import { angleBetween } from '../../../nav/geo/angle';
import type { LatLon } from '../../../nav/geo/frame';
import type { NavigatorEstimate } from '../../../nav/mapmatch/navigator/navRecords';
import type { MapMatchState } from '../../../nav/mapmatch/particles/filterOutput';
import type { MapMatchCluster } from '../../../nav/mapmatch/particles/output';
import { ahead, metresFrom, movedBy } from './localMetres';
import { puckTuning } from './puckTuning';
import type { RouteCue } from './routeCue';

/** Only then does the map matcher have a place to draw the dot at. */
const MAP_MATCH_PUCK: readonly MapMatchState[] = ['tracking', 'multimodal', 'offroad'];

/** Slower cars may stand in a yard; from 15 km/h on a car is on a road. */
export const DRAW_ON_ROAD_MPS = 15 / 3.6;

const ROUTE_REACH_M = 30;
const HEADING_CUE_SIGMA_RAD = Math.PI / 6;
const LOST_SIGMA_RAD = Math.PI / 3;

/** The hypothesis drawn before stays while it has this share of the best one's weight and lies near. */
export const KEEP_SHARE = 0.5;
const KEEP_WITHIN_M = 15;
const KEEP_FOR_S = 2;

export const MAP_MATCH_MIN_ACCURACY_M = 5;
/** Where Wi-Fi has just told the place, the guesses on the roads may still lie all over the quarter. */
const SURER = 4;

/** A dot as it was drawn, with the time of the estimate behind it. */
export interface DrawnDot extends LatLon {
  headingRad: number;
  tUs: number;
}

/** The map matcher's hypothesis at which the dot is drawn. */
export interface Puck extends LatLon {
  headingRad: number;
  /** Two thirds of all guesses lie so near. */
  reachM: number;
  cluster: MapMatchCluster;
}

/** Chooses among the map matcher's hypotheses; null where the estimate itself is the better dot. */
export function puckHypothesis(
  estimate: NavigatorEstimate,
  { allowed, route, last }: { allowed: boolean; route: RouteCue | null; last: DrawnDot | null },
): Puck | null {
  const { mapMatch, speedMps = 0 } = estimate;
  const isParked = estimate.mode === 'dr' && estimate.parkedOffRoad;
  if (!mapMatch || isParked || !MAP_MATCH_PUCK.includes(mapMatch.state)) return null;
  if (!allowed && estimate.mode !== 'anchored') return null;

  const weighed = mapMatch.clusters.map(cluster => ({ cluster, cue: cueWeight(cluster, estimate, route) }));
  if (weighed.length === 0) return null;
  const best = weighed.reduce((a, b) => (b.cue > a.cue ? b : a));
  const kept = last && nearestTo(predicted(last, speedMps, estimate.tUs), weighed);
  const { cluster } = kept && kept.cue >= KEEP_SHARE * best.cue ? kept : best;

  const { road, reachM } = cluster;
  if (reachM > SURER * estimate.accuracyM) return null;
  const { lat, lon, headingRad } = road && speedMps >= DRAW_ON_ROAD_MPS ? road : cluster;
  return { lat, lon, headingRad, reachM, cluster };
}

export function puckAccuracyM(estimate: NavigatorEstimate, puck: Puck | null): number {
  // A car that has turned unseen may be on another road than all the guesses.
  const isLost = estimate.mode === 'dr' && estimate.headingSigmaRad > LOST_SIGMA_RAD;
  const leastM = isLost ? estimate.accuracyM / 3 : 0;
  const accuracyM = puck ? Math.max(puck.reachM, leastM, MAP_MATCH_MIN_ACCURACY_M) : estimate.accuracyM;
  return Math.max(accuracyM, (estimate.mode === 'dr' && estimate.doubtM) || 0);
}

function cueWeight(cluster: MapMatchCluster, estimate: NavigatorEstimate, route: RouteCue | null): number {
  const { headingCueFactor, headingCueRad, routeCueFactor } = puckTuning;
  let { weight } = cluster;
  const bearing = route?.bearingNear(cluster, ROUTE_REACH_M);
  if (bearing !== undefined && angleBetween(cluster.headingRad, bearing) > Math.PI / 2) {
    weight /= routeCueFactor;
  }
  const knowsHeading = estimate.mode === 'dr' && estimate.headingSigmaRad <= HEADING_CUE_SIGMA_RAD;
  if (knowsHeading && angleBetween(cluster.headingRad, estimate.headingRad) > headingCueRad) {
    weight /= headingCueFactor;
  }
  return weight;
}

/** Where the dot drawn last would be by now. */
function predicted(last: DrawnDot, speedMps: number, tUs: number): LatLon {
  const seconds = Math.min(KEEP_FOR_S, Math.max(0, (tUs - last.tUs) / 1e6));
  return movedBy(last, ahead(last.headingRad, Math.abs(speedMps) * seconds));
}

function nearestTo<Weighed extends { cluster: MapMatchCluster }>(
  place: LatLon,
  weighed: readonly Weighed[],
): Weighed | null {
  let nearest: Weighed | null = null;
  let nearestM = Number.POSITIVE_INFINITY;
  for (const candidate of weighed) {
    const { cluster } = candidate;
    const distanceM = Math.min(
      distance(place, cluster),
      cluster.road ? distance(place, cluster.road) : Number.POSITIVE_INFINITY,
    );
    if (distanceM >= nearestM) continue;
    nearest = candidate;
    nearestM = distanceM;
  }
  return nearestM <= KEEP_WITHIN_M ? nearest : null;
}

const distance = (a: LatLon, b: LatLon) => Math.hypot(...metresFrom(a, b));
