import { wrap } from '../../geo/angle';
import { clamp } from '../../geo/portableMath';
import { EdgeFlag, Oneway, RoadClass } from '../graph/graphFormat';
import type { RoadGraph } from '../graph/graphRecords';
import type { RouteStep } from './route';

/** Distance between two points of a path. */
const STEP_M = 0.5;
/** From the middle of a two-way road to the middle of the right lane. */
const LANE_M = 1.8;
/** The driver steers for the point of the lane this far ahead. */
const LOOK_AHEAD_M = 7;
/** Cars can drive in no tighter circle. */
const TIGHTEST_M = 5.5;
/** The driver turns the wheel from straight to the tightest circle within this distance. */
const STEERING_M = 4;
const LEAVING_M = 60;

/** The line that the car follows along a route: on the right, and round corners as a car can. */
export interface DrivenPath {
  lengthM: number;
  /** One value per `STEP_M`, as are the others. */
  e: Float64Array;
  n: Float64Array;
  /** Unwrapped. */
  headingRad: Float64Array;
  /** Turn to the right per metre. */
  curvature: Float64Array;
  /** Position in the route of the road under each point. */
  step: Uint32Array;
  route: readonly RouteStep[];
  /** Where along the path each road of the route ends. */
  endsM: number[];
}

/** A stretch of the route where the real street lies so far to the right of the drawn one. */
export interface MisdrawnStretch {
  fromM: number;
  toM: number;
  byM: number;
}

export interface MapErrors {
  /** How far the real roads lie beside the drawn ones. */
  mapErrorM?: number;
  misdrawn?: readonly MisdrawnStretch[];
}

export function drivenPath(
  graph: RoadGraph,
  route: readonly RouteStep[],
  { mapErrorM = 0, misdrawn = [] }: MapErrors = {},
): DrivenPath {
  const lane = laneOf(graph, route, misdrawn).map(point => misplaced(point, mapErrorM));
  const last = lane.length - 1;
  const ahead = LOOK_AHEAD_M / STEP_M;
  const path = {
    e: [] as number[],
    n: [] as number[],
    headingRad: [] as number[],
    curvature: [] as number[],
  };
  const step: number[] = [];
  const first = lane[Math.min(last, ahead)];
  let { e, n } = lane[0];
  let heading = Math.atan2(first.e - e, first.n - n);
  let curvature = 0;
  for (let at = 0, steps = 0; at < last; steps++) {
    path.e.push(e);
    path.n.push(n);
    path.headingRad.push(heading);
    path.curvature.push(curvature);
    step.push(lane[at].step);

    const target = lane[Math.min(last, at + ahead)];
    const bearing = wrap(Math.atan2(target.e - e, target.n - n) - heading);
    const wanted = (2 * Math.sin(bearing)) / Math.hypot(target.e - e, target.n - n);
    const turned = STEP_M / STEERING_M / TIGHTEST_M;
    curvature = clamp(clamp(wanted, curvature - turned, curvature + turned), -1 / TIGHTEST_M, 1 / TIGHTEST_M);
    heading += curvature * STEP_M;
    e += STEP_M * Math.sin(heading);
    n += STEP_M * Math.cos(heading);
    // A corner too tight for the car must not keep it circling round one point of the lane for ever.
    at = Math.max(nearestOf(lane, at, { e, n }), Math.floor(steps / 2));
  }
  const endsM = route.map((_, k) => (step.lastIndexOf(k) + 1) * STEP_M);
  return {
    lengthM: (step.length - 1) * STEP_M,
    e: Float64Array.from(path.e),
    n: Float64Array.from(path.n),
    headingRad: Float64Array.from(path.headingRad),
    curvature: Float64Array.from(path.curvature),
    step: Uint32Array.from(step),
    route,
    endsM,
  };
}

interface LanePoint {
  e: number;
  n: number;
  /** Position in the route of its road. */
  step: number;
}

/** The middle of the lane, a point every `STEP_M`. At corners it jumps: lanes do not join, cars join them. */
function laneOf(
  graph: RoadGraph,
  route: readonly RouteStep[],
  misdrawn: readonly MisdrawnStretch[],
): LanePoint[] {
  const lane: LanePoint[] = [];
  let leftover = 0;
  route.forEach(({ edge: id, dir }, step) => {
    const edge = graph.edge(id);
    const { xy, cum } = edge;
    const last = cum.length - 1;
    const ofLane = edge.oneway === Oneway.none ? LANE_M : 0;
    for (let i = 0; i < last; i++) {
      const [a, b] = dir === 1 ? [i, i + 1] : [last - i, last - i - 1];
      const length = Math.abs(cum[b] - cum[a]);
      const [east, north] = [xy[2 * b] - xy[2 * a], xy[2 * b + 1] - xy[2 * a + 1]].map(d => d / length);
      let at = leftover;
      for (; at < length; at += STEP_M) {
        const aside = ofLane + misdrawnBy(misdrawn, lane.length * STEP_M);
        const e = xy[2 * a] + at * east + aside * north;
        const n = xy[2 * a + 1] + at * north - aside * east;
        lane.push({ e, n, step });
      }
      leftover = at - length;
    }
  });
  return lane;
}

/** How far a misdrawn street has come aside: it does so along its first and last metres. */
function misdrawnBy(misdrawn: readonly MisdrawnStretch[], alongM: number): number {
  const here = misdrawn.find(({ fromM, toM }) => alongM > fromM && alongM < toM);
  if (!here) return 0;
  return here.byM * Math.min(1, (alongM - here.fromM) / LEAVING_M, (here.toM - alongM) / LEAVING_M);
}

/** Maps are traced from pictures that are off by much the same all over a quarter. */
function misplaced({ e, n, step }: LanePoint, mapErrorM: number): LanePoint {
  return { e: e + mapErrorM * Math.sin(n / 300 + 1), n: n + mapErrorM * Math.sin(e / 260 + 2), step };
}

function nearestOf(lane: LanePoint[], from: number, { e, n }: { e: number; n: number }): number {
  let best = from;
  let least = Number.POSITIVE_INFINITY;
  for (let i = from; i < Math.min(lane.length, from + 12); i++) {
    const away = Math.hypot(lane[i].e - e, lane[i].n - n);
    if (away < least) {
      best = i;
      least = away;
    }
  }
  return best;
}

/** Where a value lies between two points of the path. */
export function sample(values: Float64Array, alongM: number): number {
  const at = Math.min(Math.max(alongM / STEP_M, 0), values.length - 1);
  const i = Math.min(Math.floor(at), values.length - 2);
  return values[i] + (at - i) * (values[i + 1] - values[i]);
}

export function stepAt(path: DrivenPath, alongM: number): RouteStep {
  const i = Math.min(Math.max(Math.round(alongM / STEP_M), 0), path.step.length - 1);
  return path.route[path.step[i]];
}

const CITY_KPH: Record<number, number> = {
  [RoadClass.motorway]: 110,
  [RoadClass.trunk]: 80,
  [RoadClass.primary]: 58,
  [RoadClass.secondary]: 52,
  [RoadClass.tertiary]: 48,
  [RoadClass.unclassified]: 42,
  [RoadClass.residential]: 35,
};
const YARD_KPH = 15;
/** Sideways acceleration that drivers accept in a bend, m/s². */
const COMFORT_MS2 = 2.2;

/** The speed at which a driver would pass each point, braking in time for what comes. */
export function speedsAlong(graph: RoadGraph, path: DrivenPath, brakeMS2: number): Float64Array {
  const onRoad = path.route.map(({ edge }) => {
    const { cls, flags } = graph.edge(edge);
    return (flags & EdgeFlag.roundabout ? 28 : (CITY_KPH[cls] ?? YARD_KPH)) / 3.6;
  });
  const speeds = Float64Array.from(path.step, (k, i) =>
    Math.min(onRoad[k], Math.sqrt(COMFORT_MS2 / Math.max(1e-6, Math.abs(path.curvature[i])))),
  );
  for (let i = speeds.length - 2; i >= 0; i--) {
    speeds[i] = Math.min(speeds[i], Math.sqrt(speeds[i + 1] * speeds[i + 1] + 2 * brakeMS2 * STEP_M));
  }
  return speeds;
}
