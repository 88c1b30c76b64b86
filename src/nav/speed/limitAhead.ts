import type { TileEdge } from '../mapmatch/graph/edge';
import { EdgeFlag } from '../mapmatch/graph/graphFormat';
import { edgeLimit, slowingM } from './edgeLimit';
import {
  type DirectedEdge,
  directed,
  directedKey,
  edgeAhead,
  type NextEdges,
  plannedExit,
  type RoadPosition,
  type RoadsAhead,
  roomM,
  STRAIGHT_RAD,
  streetExits,
} from './roadAhead';
import type { SpeedLimit } from './speedAhead';

/** Drivers need to see a limit this long before it binds them. */
export const LIMIT_LEAD_S = 3;

const MOST_EDGES = 64;

/**
 * The road whose limit the driver has to heed now: the one that the car reaches within the lead time, or one
 * farther on with a lower limit, once it is time to brake for it.
 */
export function limitRoad(
  graph: RoadsAhead,
  position: RoadPosition,
  speedMps: number,
  next?: NextEdges,
): TileEdge {
  const leadM = speedMps * LIMIT_LEAD_S;
  let road = edgeAhead(graph, position, leadM);
  let lowest = edgeLimit(road)?.kph ?? Number.POSITIVE_INFINITY;
  const now = edgeLimit(graph.edge(position.edge))?.kph ?? speedMps * 3.6;
  for (const { edge, limit, startM } of nextLimits(graph, position, leadM + slowingM(now, 0), next)) {
    if (limit.kph >= now || limit.kph >= lowest || startM > leadM + slowingM(now, limit.kph)) continue;
    road = edge;
    lowest = limit.kph;
  }
  return road;
}

/** A road ahead with another limit than the one under the car. */
export interface LimitChange {
  edge: TileEdge;
  limit: SpeedLimit;
  /** Driven until it begins. */
  startM: number;
}

/** The first change of the limit on each way that a driver who stays on the road may take. */
export function nextLimits(
  graph: RoadsAhead,
  position: RoadPosition,
  maxM: number,
  next?: NextEdges,
): LimitChange[] {
  const start = graph.edge(position.edge);
  const kph = edgeLimit(start)?.kph;
  const changes: LimitChange[] = [];
  const visited = new Set([directedKey(position)]);
  const queue = [{ edge: position.edge, dir: position.dir, endM: roomM(start.lengthM, position) }];
  for (let i = 0; i < queue.length; i++) {
    const { endM } = queue[i];
    if (endM >= maxM) continue;
    for (const on of onItsRoad(graph, queue[i], next)) {
      const key = directedKey(on);
      if (visited.has(key)) continue;
      if (visited.size === MOST_EDGES) return changes;
      visited.add(key);
      const edge = graph.edge(on.edge);
      const limit = edgeLimit(edge);
      if (limit && limit.kph !== kph) changes.push({ edge, limit, startM: endM });
      else queue.push({ ...on, endM: endM + edge.lengthM });
    }
  }
  return changes;
}

/** The ways on that keep to the road: nearly straight, no lesser road, no slip road. */
function onItsRoad(graph: RoadsAhead, here: DirectedEdge, next?: NextEdges): DirectedEdge[] {
  const exits = streetExits(graph, here);
  const planned = plannedExit(exits, here, next);
  if (planned) return [planned];
  const { cls, flags } = graph.edge(here.edge);
  return exits
    .filter(({ edge: id, turnRad }) => {
      const edge = graph.edge(id);
      const isSlipRoad = edge.flags & EdgeFlag.link && !(flags & EdgeFlag.link);
      return Math.abs(turnRad) <= STRAIGHT_RAD && edge.cls <= cls && !isSlipRoad;
    })
    .map(directed);
}
