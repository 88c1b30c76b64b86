import { angleBetween, rad } from '../geo/angle';
import type { LatLon } from '../geo/frame';
import { clamp, exp, square } from '../geo/portableMath';
import type { TileEdge } from '../mapmatch/graph/edge';
import { EdgeFlag, Oneway, RoadClass } from '../mapmatch/graph/graphFormat';
import type { NearestPoint } from '../mapmatch/graph/graphRecords';
import type { RoadsNear } from '../mapmatch/graph/openRoads';
import type { TrustState } from '../mapmatch/integrity/judge';

/** What the roads under the dot depend on. */
export interface DotOnRoads extends LatLon {
  headingRad?: number;
  speedMps?: number;
  accuracyM: number;
  source: 'manual' | 'dr' | 'fused' | 'gnss';
  trust: TrustState;
  phoneOnly?: boolean;
  alternatives?: readonly unknown[];
}

/** A road that the car may be on. */
export interface RoadCandidate {
  /** Null: a driveway, or nothing that could be read. */
  edge: TileEdge | null;
  weight: number;
  /** With `alongM` when it is known which way the car goes. */
  dir?: number;
  alongM?: number;
}

const LEAST_SPREAD_M = 10;
/** From this speed on the heading tells which road the car is on, and which way it drives there. */
const HEADING_FROM_MPS = 3;
/** The car's heading fits a road within this angle. */
const HEADING_WITHIN_RAD = rad(35);
/** Nobody drives through a yard at 40 km/h. */
const NO_YARDS_FROM_MPS = 11;

/**
 * Whether the dot may be put on the nearest road. The navigator's own dots may not: the map matcher knows
 * better, and where it is silent the car is off the roads.
 */
export function snapsToRoads({ source, trust, phoneOnly, alternatives }: DotOnRoads): boolean {
  const isSure = source === 'manual' || phoneOnly || (source === 'gnss' && trust === 'TRUSTED');
  return Boolean(isSure) && !alternatives?.length;
}

export function snapRadiusM(accuracyM: number): number {
  return clamp(2.5 * accuracyM, 25, 60);
}

/** The roads that a dot without the map matcher's word may be on. Fails where the graph cannot be read. */
export function roadsUnder({ graph, frame }: RoadsNear, dot: DotOnRoads): RoadCandidate[] {
  if (!snapsToRoads(dot)) return [];
  const [e, n] = frame.toEnu(dot);
  const near = graph.edgesNear(e, n, snapRadiusM(dot.accuracyM));
  return snapCandidates(near, dot.accuracyM, dot.headingRad, dot.speedMps);
}

export function snapCandidates(
  near: readonly NearestPoint<TileEdge>[],
  accuracyM: number,
  headingRad?: number,
  speedMps = 0,
): RoadCandidate[] {
  const spreadM = Math.max(LEAST_SPREAD_M, accuracyM);
  const heading = speedMps >= HEADING_FROM_MPS ? headingRad : undefined;
  const candidates: RoadCandidate[] = [];
  for (const point of near) {
    const { edge, distanceM, alongM } = point;
    if (distanceM > snapRadiusM(accuracyM)) continue;
    if (edge.cls === RoadClass.service && speedMps >= NO_YARDS_FROM_MPS) continue;
    const dir = heading === undefined ? undefined : directionOn(point, heading);
    if (dir === 0) continue;
    const weight = exp(-0.5 * square(distanceM / spreadM));
    if (edge.flags & EdgeFlag.minorService) candidates.push({ edge: null, weight });
    else candidates.push(dir === undefined ? { edge, weight } : { edge, weight, dir, alongM });
  }
  return candidates;
}

/** The lawful direction of travel on a road for a car of that heading; 0 when there is none. */
function directionOn({ edge, headingRad }: NearestPoint<TileEdge>, heading: number): number {
  if (angleBetween(heading, headingRad) <= HEADING_WITHIN_RAD && edge.oneway !== Oneway.backward) return 1;
  const backwards = angleBetween(heading, headingRad + Math.PI) <= HEADING_WITHIN_RAD;
  return backwards && edge.oneway !== Oneway.forward ? -1 : 0;
}
