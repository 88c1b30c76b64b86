import { angleBetween } from '../../../nav/geo/angle';
import type { LatLon, LocalFrame } from '../../../nav/geo/frame';
import { geometryLength } from '../../../nav/mapmatch/graph/edge';
import { EdgeFlag } from '../../../nav/mapmatch/graph/graphFormat';
import type { NearestPoint } from '../../../nav/mapmatch/graph/graphRecords';
import type { RouteCosts } from './routeCosts';
import type { RouteEdge, RouteGraph } from './routeGraph';

/** Where a route begins: mostly the car as it is shown. */
export interface RouteStart extends LatLon {
  accuracyM?: number;
  headingRad?: number;
  /** A heading without it is trusted. */
  headingSigmaRad?: number;
  speedMps?: number;
}

export type NearRoad = NearestPoint<RouteEdge>;

/** A place on a road where a route may begin or end, and what choosing it costs. */
export interface RoadEnd {
  near: NearRoad;
  extraS: number;
}

/** A route begins and ends no farther from a road. */
export const SNAP_RADIUS_M = 500;
/** A start may lie this far off in any case, and other roads this much farther than the nearest. */
const START_RADIUS_M = 25;
const START_SLACK_M = 10;
const AT_JUNCTION_M = 0.5;
/** A public road is preferred to a private one that is nearer by less. */
const PUBLIC_SLACK_M = 50;
/** The less likely roads are there for when nothing else leads on. */
const UNLIKELY_S = 3600;
const WALK_MPS = 1;
/** Twice as dear at the start, where the car is known to be on a road. */
const UNLIKELY_START_FACTOR = 2;

const MOVING_MPS = 3;
const TRUSTED_SIGMA_RAD = Math.PI / 6;
/** A moving car is on no road that runs so far off its heading, nor on one that ends there and is this much askew. */
const ACROSS_RAD = Math.PI / 3;
const ASKEW_RAD = Math.PI / 6;
const AGAINST_MOVING_RAD = Math.PI / 2;
const AGAINST_STANDING_RAD = (2 * Math.PI) / 3;

function roadsNear(graph: RouteGraph, frame: LocalFrame, point: LatLon): NearRoad[] {
  const [e, n] = frame.toEnu(point);
  return graph.edgesNear(e, n, SNAP_RADIUS_M);
}

/** The roads where a route to `to` may end, the likeliest first; none when there are no roads near. */
export function destinationEnds(graph: RouteGraph, frame: LocalFrame, to: LatLon): RoadEnd[] {
  const roads = roadsNear(graph, frame, to);
  if (roads.length === 0) return [];
  const farthestM = roads[0].distanceM + PUBLIC_SLACK_M;
  const chosen = roads.find(road => road.distanceM <= farthestM && isPublic(road.edge)) ?? roads[0];
  return [
    { near: chosen, extraS: 0 },
    ...roads
      .filter(road => road !== chosen)
      .map(near => ({
        near,
        extraS: UNLIKELY_S + Math.max(0, near.distanceM - chosen.distanceM) / WALK_MPS,
      })),
  ];
}

function isPublic({ flags }: RouteEdge): boolean {
  return (flags & (EdgeFlag.private | EdgeFlag.minorService)) === 0;
}

/** The roads where a route from `from` may begin, the likely ones first; none when there are no roads near. */
export function startEnds(
  graph: RouteGraph,
  frame: LocalFrame,
  from: RouteStart,
  costs: RouteCosts,
): RoadEnd[] {
  const roads = roadsNear(graph, frame, from);
  if (roads.length === 0) return [];
  const [nearest] = roads;
  const radiusM = Math.min(
    Math.max(START_RADIUS_M, from.accuracyM ?? 0, nearest.distanceM),
    nearest.distanceM + START_SLACK_M,
  );
  // A road that only meets the nearest one where the car stands is no other road to be on.
  const beside = roads.filter(
    road => road === nearest || (road.distanceM <= radiusM && !meets(road, nearest.edge)),
  );
  const aligned = beside.filter(road => runsCarsWay(from, road));
  const likely = aligned.length > 0 ? aligned : beside;
  // The search counts it as driving through when a trip leaves such a road. A car that stands on one may do so: when
  // the others pay the same at once, none of them is preferred.
  const elsewhereS = likely.some(isNoThrough) ? costs.lastResortS : 0;
  const offer = (near: NearRoad, extraS: number) => ({
    near,
    extraS: isNoThrough(near) ? extraS : extraS + elsewhereS,
  });
  return [
    ...likely.map(near => offer(near, 0)),
    ...roads
      .filter(road => !likely.includes(road))
      .map(near => offer(near, UNLIKELY_START_FACTOR * (UNLIKELY_S + near.distanceM / WALK_MPS))),
  ];
}

/** Whether a moving car can be on the road, either way, and doesn't just pass it. */
function runsCarsWay(from: RouteStart, { edge, alongM, headingRad }: NearRoad): boolean {
  if (from.headingRad === undefined || !isMoving(from)) return true;
  if ((from.headingSigmaRad ?? 0) > TRUSTED_SIGMA_RAD) return true;
  const offRad = angleBetween(headingRad, from.headingRad);
  const isPastEnd = alongM <= AT_JUNCTION_M || alongM >= geometryLength(edge) - AT_JUNCTION_M;
  return Math.min(offRad, Math.PI - offRad) <= (isPastEnd ? ASKEW_RAD : ACROSS_RAD);
}

function isNoThrough({ edge }: NearRoad): boolean {
  return (edge.flags & EdgeFlag.noThrough) !== 0;
}

/** Whether the point lies at the end of its edge, on a node of the other edge. */
function meets({ edge, alongM }: NearRoad, other: RouteEdge): boolean {
  const isOfOther = (node: number) => node === other.from || node === other.to;
  return (
    (alongM <= AT_JUNCTION_M && isOfOther(edge.from)) ||
    (alongM >= geometryLength(edge) - AT_JUNCTION_M && isOfOther(edge.to))
  );
}

/** Whether a car that leaves along the road in that direction has to turn round first. */
export function isAgainstHeading(from: RouteStart, near: NearRoad, dir: number): boolean {
  if (from.headingRad === undefined) return false;
  const drivingRad = dir === 1 ? near.headingRad : near.headingRad + Math.PI;
  const offRad = angleBetween(drivingRad, from.headingRad);
  if (isMoving(from)) return offRad > AGAINST_MOVING_RAD;
  return (from.headingSigmaRad ?? 0) <= TRUSTED_SIGMA_RAD && offRad > AGAINST_STANDING_RAD;
}

export function turnaroundSeconds(from: RouteStart, near: NearRoad, dir: number, costs: RouteCosts): number {
  if (!isAgainstHeading(from, near, dir)) return 0;
  return isMoving(from) ? costs.turnaroundMovingS : costs.turnaroundS;
}

function isMoving({ speedMps = 0 }: RouteStart): boolean {
  return speedMps > MOVING_MPS;
}
