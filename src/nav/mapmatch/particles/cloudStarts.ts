import { wrap } from '../../geo/angle';
import { clamp, cos, exp, log, sin, square } from '../../geo/portableMath';
import type { RoadEdge } from '../graph/graphRecords';
import type { OdometryTotals } from '../odometry';
import type { Circle, FilterState } from './filterState';
import { takeLostTurn } from './lostTurn';
import { freshHistory } from './particleTurns';
import { edgeLength, headingAlong, isAgainstOneway, putOnRoad } from './placing';
import { placeAlong, roadsIn, setSearchRegion } from './searchRegion';
import { startUnsettled } from './unsettled';
import { normalize } from './weights';
import { updateWorkingSet } from './workingSet';

/** However lost the car is: reading the roads of a whole province would hold everything up. */
const MAX_RADIUS_M = 5000;

/** A dead-reckoned pose: heading, frame position, and their sigmas. */
export interface FilterPrior {
  psi: number;
  psiSigma: number;
  e: number;
  n: number;
  posSigma: number;
}

export interface StartOptions {
  /** The car was parked beside the roads: most particles start there. */
  parkedOffRoad?: boolean;
  /** The car stood, so it faces the way its road runs. */
  penalizeOneway?: boolean;
  /** Nothing has confirmed the pose. */
  unverified?: boolean;
}

interface Candidate {
  edge: RoadEdge;
  dir: 1 | -1;
  alongM: number;
  againstOneway: boolean;
}

/** Starts the cloud round a known pose. */
export function startAround(
  s: FilterState,
  pose: FilterPrior,
  totals: OdometryTotals,
  { parkedOffRoad = false, penalizeOneway = false, unverified = false }: StartOptions,
): void {
  const { config, random } = s;
  s.cloud.begin(config.particles, { headingKnown: true });
  begin(s, totals);
  const { p } = s.cloud;
  const radiusM = clamp(config.initSigmas * pose.posSigma, config.initMinRadiusM, MAX_RADIUS_M);
  const candidates = candidatesNear(s, pose, radiusM);
  const offRoadShare = parkedOffRoad ? config.parkedOffRoadShare : config.offRoadShare;
  const offRoad = candidates.length > 0 ? Math.ceil(offRoadShare * p.size) : p.size;

  let before = 0;
  let after = 0;
  for (let i = 0; i < p.size; i++) {
    p.dks[i] = config.dksSigma * random.gauss();
    p.logw[i] = 0;
    if (i < offRoad) {
      p.offRoad[i] = 1;
      p.e[i] = pose.e + pose.posSigma * random.gauss();
      p.n[i] = pose.n + pose.posSigma * random.gauss();
      p.psi[i] = pose.psi + pose.psiSigma * random.gauss();
    } else {
      const { edge, dir, alongM, againstOneway } = candidates[random.index(candidates.length)];
      const offset = clamp(alongM + radiusM * (2 * random.uniform() - 1), 0, edgeLength(edge));
      putOnRoad(p, i, { edge, dir, offset });
      p.logw[i] = poseFit(s, i, pose);
      before += exp(p.logw[i]);
      if (penalizeOneway && againstOneway) p.logw[i] += log(config.againstOnewayFactor);
      after += exp(p.logw[i]);
    }
    freshHistory(s, i);
  }
  // The penalty shifts weight between roads, never from the roads to the particles beside them.
  if (after > 0 && after < before) {
    const refund = log(before / after);
    for (let i = offRoad; i < p.size; i++) p.logw[i] += refund;
  }
  normalize(p);
  if (unverified) startUnsettled(s, pose.posSigma);
  updateWorkingSet(s);
}

function candidatesNear(s: FilterState, pose: FilterPrior, radiusM: number): Candidate[] {
  const gate = 3 * pose.psiSigma + s.config.initHeadingMarginRad;
  const candidates: Candidate[] = [];
  for (const { edge, alongM, headingRad } of s.graph.edgesNear(pose.e, pose.n, radiusM)) {
    for (const dir of [1, -1] as const) {
      if (Math.abs(wrap(headingAlong(headingRad, dir) - pose.psi)) > gate) continue;
      candidates.push({ edge, dir, alongM, againstOneway: isAgainstOneway(edge, dir) });
    }
  }
  return candidates;
}

function poseFit({ cloud: { p }, config }: FilterState, i: number, pose: FilterPrior): number {
  const positionVar = square(pose.posSigma) + square(config.laneSigmaM);
  const headingVar = square(pose.psiSigma) + square(config.roadSigmaRad);
  const away = square(p.e[i] - pose.e) + square(p.n[i] - pose.n);
  return -0.5 * (away / positionVar) - 0.5 * (square(wrap(p.psi[i] - pose.psi)) / headingVar);
}

/** Starts the cloud over all roads in a circle, heading unknown; false when the circle is too large. */
export function startAnywhere(s: FilterState, circle: Circle, totals: OdometryTotals): boolean {
  const { config, random } = s;
  if (!(circle.radiusM <= config.unknownMaxRadiusM)) return false;
  const { e, n } = circle;
  const radiusM = Math.max(config.initMinRadiusM, circle.radiusM);
  const roads = roadsIn(s, { e, n, radiusM });
  const wanted = Math.round((2 * roads.totalM) / config.initSpacingM);
  const size = Math.min(config.maxParticles, Math.max(config.particles, wanted));
  s.cloud.begin(size, { headingKnown: false });
  begin(s, totals);
  setSearchRegion(s, circle);
  const { p } = s.cloud;
  const offRoad = roads.totalM > 0 ? Math.ceil(config.offRoadShare * p.size) : p.size;

  const spacing = (2 * roads.totalM) / Math.max(1, p.size - offRoad);
  let cursor = random.uniform() * spacing;
  for (let i = 0; i < p.size; i++) {
    p.dks[i] = config.dksSigma * random.gauss();
    p.logw[i] = 0;
    if (i < offRoad) {
      // The root spreads them evenly over the disc instead of crowding its centre.
      const away = radiusM * Math.sqrt(random.uniform());
      const bearing = 2 * Math.PI * random.uniform();
      p.offRoad[i] = 1;
      p.e[i] = e + away * sin(bearing);
      p.n[i] = n + away * cos(bearing);
      p.psi[i] = wrap(2 * Math.PI * random.uniform());
    } else {
      if (placeAlong(s, i, roads, cursor)) p.logw[i] = log(config.againstOnewayFactor);
      cursor += spacing;
    }
    freshHistory(s, i);
  }
  normalize(p);
  updateWorkingSet(s);
  return true;
}

function begin(s: FilterState, totals: OdometryTotals): void {
  s.car.restart(totals);
  s.fixSpacing.restart();
  s.due.restart(totals.distanceM);
  // A turn that the cloud before it lost is no news any more.
  takeLostTurn(s);
}
