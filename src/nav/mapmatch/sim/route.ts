import { EdgeFlag, NodeFlag, Oneway, RoadClass } from '../graph/graphFormat';
import type { RoadExit, RoadGraph } from '../graph/graphRecords';
import type { Rng } from '../particles/rng';

/** One directed edge of a drive. */
export interface RouteStep {
  edge: number;
  /** +1 from the edge's `from` node, −1 against. */
  dir: 1 | -1;
}

/** The roads that join the nodes in turn. */
export function routeThrough(graph: RoadGraph, nodes: readonly number[]): RouteStep[] {
  return nodes.slice(1).map((to, i) => {
    for (const { edge, end } of graph.node(nodes[i]).edges) {
      const road = graph.edge(edge);
      if ((end === 0 ? road.to : road.from) === to) return { edge, dir: end === 0 ? 1 : -1 };
    }
    throw new Error(`route: no road joins node ${nodes[i]} and node ${to}`);
  });
}

/** Sharper turns take some backing, which nobody plans. */
const SHARPEST_RAD = 2.1;

export interface WanderOptions {
  lengthM: number;
  random: Rng;
  /** Where to begin, in the frame of the graph. */
  e: number;
  n: number;
  /** Likes yards and the ways of car parks as much as streets. */
  yards?: boolean;
}

/**
 * A lawful drive of at least `lengthM` that starts as near the given place as it can and never turns back. It mostly goes
 * straight on, and prefers roads it has not used yet and real streets over yards. Fails when the roads there are too few.
 */
export function wander(graph: RoadGraph, options: WanderOptions): RouteStep[] {
  const { e, n, ...taste } = options;
  for (let radiusM = 400; radiusM < 10_000; radiusM *= 2) {
    const route = wanderNear(graph, { e, n, radiusM }, taste);
    if (route) return route;
  }
  throw new Error(`route: no drive of ${options.lengthM} m starts near ${e.toFixed()}, ${n.toFixed()}`);
}

type Taste = Omit<WanderOptions, 'e' | 'n'>;

function wanderNear(
  graph: RoadGraph,
  { e, n, radiusM }: { e: number; n: number; radiusM: number },
  taste: Taste,
): RouteStep[] | null {
  const { random } = taste;
  const starts = graph
    .edgesNear(e, n, radiusM)
    .filter(({ edge }) => edge.cls <= RoadClass.residential && !(edge.flags & EdgeFlag.private));
  for (let tries = 0; tries < 10 && starts.length > 0; tries++) {
    const { edge } = starts[random.index(starts.length)];
    const dir =
      edge.oneway === Oneway.backward || (edge.oneway === Oneway.none && random.uniform() < 0.5) ? -1 : 1;
    const route = wanderFrom(graph, { edge: edge.id, dir }, taste);
    if (route) return route;
  }
  return null;
}

function wanderFrom(
  graph: RoadGraph,
  start: RouteStep,
  { random, lengthM, yards = false }: Taste,
): RouteStep[] | null {
  const route = [start];
  const used = new Map<number, number>([[start.edge, 1]]);
  const closed = new Set<string>();
  let driven = lengthOf(graph, start);
  for (let steps = 0; driven < lengthM && steps < 20_000; steps++) {
    const here = route[route.length - 1];
    const exits = graph
      .exits(here.edge, here.dir)
      .filter(exit => isOpen(graph, exit) && !closed.has(keyOf(exit)));
    if (exits.length > 0) {
      const weights = exits.map(exit => appeal(graph, exit, yards) / square(1 + (used.get(exit.edge) ?? 0)));
      const next = pick(exits, weights, random);
      used.set(next.edge, (used.get(next.edge) ?? 0) + 1);
      route.push({ edge: next.edge, dir: next.dir });
      driven += lengthOf(graph, next);
    } else {
      // A dead end: the car never drove here.
      closed.add(keyOf(here));
      driven -= lengthOf(graph, here);
      route.pop();
      if (route.length === 0) return null;
    }
  }
  return driven >= lengthM ? route : null;
}

function isOpen(graph: RoadGraph, exit: RoadExit): boolean {
  if (exit.uTurn || exit.againstOneway || exit.restricted || Math.abs(exit.turnRad) > SHARPEST_RAD)
    return false;
  const edge = graph.edge(exit.edge);
  const ahead = graph.node(exit.dir === 1 ? edge.to : edge.from);
  return !(ahead.flags & NodeFlag.boundary);
}

function appeal(graph: RoadGraph, exit: RoadExit, yards: boolean): number {
  const { cls, flags } = graph.edge(exit.edge);
  if (yards && cls >= RoadClass.service) return 3;
  if (flags & EdgeFlag.private) return 0.001;
  if (cls >= RoadClass.service) return 0.01;
  const straight = Math.abs(exit.turnRad) < 0.5 ? 3 : 1;
  return cls <= RoadClass.tertiary ? 3 * straight : straight;
}

function pick(exits: RoadExit[], weights: number[], random: Rng): RoadExit {
  let left = random.uniform() * weights.reduce((sum, weight) => sum + weight, 0);
  let k = 0;
  while (k < exits.length - 1 && left >= weights[k]) left -= weights[k++];
  return exits[k];
}

function lengthOf(graph: RoadGraph, { edge }: RouteStep): number {
  const { cum } = graph.edge(edge);
  return cum[cum.length - 1];
}

function keyOf({ edge, dir }: RouteStep): string {
  return `${edge}:${dir}`;
}

function square(x: number): number {
  return x * x;
}
