import { rad } from '../geo/angle';
import { EdgeFlag } from '../mapmatch/graph/graphFormat';
import type { RoadExit } from '../mapmatch/graph/graphRecords';
import type { TiledRoadGraph } from '../mapmatch/graph/roadGraph';
import type { RoadWeight } from '../mapmatch/particles/output';

/** What a look along the roads asks of a road graph. Its errors pass on to the caller. */
export type RoadsAhead = Pick<TiledRoadGraph, 'edge' | 'exits'>;

/** An edge and the direction of travel on it: 1 the way it was drawn, −1 against. */
export interface DirectedEdge {
  edge: number;
  dir: number;
}

export interface RoadPosition extends DirectedEdge {
  /** From the edge's first vertex, whatever the direction. */
  alongM: number;
}

/** The active route, as the legs of its plan. */
export interface RouteAhead {
  /** Key of the road graph that the edge ids belong to. */
  key: string;
  legs: readonly DirectedEdge[];
}

/** Where the route goes on after each of its directed edges. */
export type NextEdges = ReadonlyMap<number, DirectedEdge>;

export function routeNext(legs: readonly DirectedEdge[]): NextEdges {
  const next = new Map<number, DirectedEdge>();
  for (let i = 1; i < legs.length; i++) {
    const [here, { edge, dir }] = [legs[i - 1], legs[i]];
    // A stop in the middle of an edge parts it into two legs.
    if (here.edge !== edge || here.dir !== dir) next.set(directedKey(here), { edge, dir });
  }
  return next;
}

export function directedKey({ edge, dir }: DirectedEdge): number {
  return 2 * edge + (dir === 1 ? 1 : 0);
}

/** A stretch of road ahead, from where travel on it begins to where it ends. */
export interface RoadPiece extends DirectedEdge {
  fromM: number;
  toM: number;
  /** Driven until the piece begins. */
  startM: number;
}

const MOST_PIECES = 64;
/** A turn up to this is no turn for a driver who goes straight on. */
export const STRAIGHT_RAD = Math.PI / 4;
/** A road may bend so much at a junction and still be the same road, if the map says so. */
const SAME_WAY_RAD = rad(100);

/** Every stretch of road that the car may reach within `maxM` if it turns off nowhere, nearest first. */
export function roadAhead(
  graph: RoadsAhead,
  start: RoadPosition,
  maxM: number,
  next?: NextEdges,
): RoadPiece[] {
  const pieces: RoadPiece[] = [];
  const taken = new Set<number>();
  const queue = [{ edge: start.edge, dir: start.dir, fromM: start.alongM, startM: 0 }];
  for (let i = 0; i < queue.length && pieces.length < MOST_PIECES; i++) {
    const { edge, dir, fromM, startM } = queue[i];
    const key = directedKey(queue[i]);
    if (taken.has(key)) continue;
    taken.add(key);
    const toM = dir === 1 ? graph.edge(edge).lengthM : 0;
    pieces.push({ edge, dir, fromM, toM, startM });
    const endM = startM + Math.abs(toM - fromM);
    if (endM >= maxM) continue;
    for (const on of goesOn(graph, queue[i], next)) {
      queue.push({ ...on, fromM: on.dir === 1 ? 0 : graph.edge(on.edge).lengthM, startM: endM });
    }
  }
  return pieces;
}

/** The ways on that a driver may take without turning off. */
function goesOn(graph: RoadsAhead, here: DirectedEdge, next?: NextEdges): DirectedEdge[] {
  const exits = usableExits(graph, here);
  const planned = plannedExit(exits, here, next);
  if (planned) return [planned];
  if (exits.length <= 1) return exits.map(directed);
  const { wayId } = graph.edge(here.edge);
  const sameWay = exits.find(
    exit => Math.abs(exit.turnRad) <= SAME_WAY_RAD && graph.edge(exit.edge).wayId === wayId,
  );
  return exits.filter(exit => Math.abs(exit.turnRad) <= STRAIGHT_RAD || exit === sameWay).map(directed);
}

/** The edge on which the car will be after a distance, as far as the road leaves no choice. */
export function edgeAhead(graph: RoadsAhead, position: RoadPosition, distanceM: number) {
  let here: DirectedEdge = position;
  let edge = graph.edge(position.edge);
  let leftM = distanceM - roomM(edge.lengthM, position);
  for (let steps = 0; steps < MOST_PIECES && leftM > 0; steps++) {
    const exits = streetExits(graph, here);
    if (exits.length !== 1) break;
    here = exits[0];
    edge = graph.edge(here.edge);
    leftM -= edge.lengthM;
  }
  return edge;
}

/** What is left of the edge in the direction of travel. */
export function roomM(lengthM: number, { dir, alongM }: RoadPosition): number {
  return dir === 1 ? lengthM - alongM : alongM;
}

/** The ways on that a driver may lawfully take. */
function usableExits(graph: RoadsAhead, { edge, dir }: DirectedEdge): RoadExit[] {
  return graph
    .exits(edge, dir)
    .filter(({ uTurn, againstOneway, restricted }) => !uTurn && !againstOneway && !restricted);
}

/** The ways on that a driver may lawfully take, without driveways and parking aisles. */
export function streetExits(graph: RoadsAhead, here: DirectedEdge): RoadExit[] {
  return usableExits(graph, here).filter(({ edge }) => !(graph.edge(edge).flags & EdgeFlag.minorService));
}

export function plannedExit(
  exits: readonly RoadExit[],
  here: DirectedEdge,
  next?: NextEdges,
): DirectedEdge | undefined {
  const planned = next?.get(directedKey(here));
  return planned && exits.some(({ edge, dir }) => edge === planned.edge && dir === planned.dir)
    ? planned
    : undefined;
}

export function directed({ edge, dir }: RoadExit): DirectedEdge {
  return { edge, dir };
}

/** A place from which to look ahead, with the share of the car that is there. */
export interface RoadStart extends RoadPosition {
  weight: number;
}

/** A road under the car, perhaps without a direction of travel; without an edge it leads nowhere. */
export type WeightedRoad =
  RoadWeight | { edge: number | null; weight: number; dir?: number; alongM?: number };

const ENOUGH_SHARE = 0.95;
const MOST_STARTS = 4;

/** The few places that make up nearly all of the car, heaviest first. */
export function startsFrom(weights: readonly WeightedRoad[]): RoadStart[] {
  const total = weights.reduce((sum, { weight }) => sum + Math.max(0, weight), 0);
  const starts: RoadStart[] = [];
  let share = 0;
  for (const road of weights.toSorted((a, b) => b.weight - a.weight)) {
    if (share >= ENOUGH_SHARE || starts.length === MOST_STARTS || !(road.weight > 0)) break;
    if (road.edge === null || road.dir === undefined || road.alongM === undefined) continue;
    const { edge, dir, alongM } = road;
    const weight = road.weight / total;
    starts.push({ edge, dir, alongM, weight });
    share += weight;
  }
  return starts;
}
