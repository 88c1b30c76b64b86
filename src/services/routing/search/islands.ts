import type { Steps } from '../../../nav/search/steps';
import type { LookAhead, RouteGraph } from './routeGraph';
import { KeyIndex } from './stateTable';

/** A network of more edges is no island. */
const ISLAND_EDGES = 3000;

/** By graph, edges that were found on large networks: nearly every search begins and ends on one of them. */
const mainland = new WeakMap<RouteGraph, KeyIndex>();
const MAINLAND_EDGES = 50_000;

/** Edges looked at in one step. */
const EDGES_AT_ONCE = 10;

/**
 * Whether the roads in `edges` are a small network of their own, without any of the roads in `others`. A search from
 * the mainland would look everywhere before it gave up on an island.
 */
export function* isCutOff(
  graph: RouteGraph,
  ahead: LookAhead,
  edges: readonly number[],
  others: readonly number[],
): Steps<boolean> {
  let known = mainland.get(graph);
  if (!known || known.size > MAINLAND_EDGES) {
    known = new KeyIndex();
    mainland.set(graph, known);
  }
  const first = yield* grow(ahead, edges.slice(0, 1), known);
  if (first.isLarge) {
    for (const edge of first.edges) known.set(edge, 1);
    return false;
  }
  const island = yield* grow(ahead, edges, known);
  return !island.isLarge && !others.some(edge => island.edges.includes(edge));
}

/** All edges that hang together with the given ones, or the first few thousand of them. */
function* grow(
  ahead: LookAhead,
  from: readonly number[],
  known: KeyIndex,
): Steps<{ edges: readonly number[]; isLarge: boolean }> {
  const found = new KeyIndex(ISLAND_EDGES);
  for (const edge of from) found.set(edge, 1);
  if (from.some(edge => known.get(edge) > 0)) return { edges: from, isLarge: true };

  // An edge found at one junction has only its far end left to look at.
  const edges = [...from, ...from];
  const dirs = edges.map((_, i) => (i < from.length ? 1 : -1));
  const leadsAway = (edge: number, dir: number) => {
    for (const way of ahead(edge, dir).ways) {
      if (found.get(way.edge) > 0) continue;
      if (found.size >= ISLAND_EDGES || known.get(way.edge) > 0) return true;
      found.set(way.edge, 1);
      edges.push(way.edge);
      dirs.push(way.dir);
    }
    return false;
  };
  for (let i = 0; i < edges.length; i++) {
    if (i % EDGES_AT_ONCE === EDGES_AT_ONCE - 1) yield;
    if (leadsAway(edges[i], dirs[i])) return { edges, isLarge: true };
  }
  return { edges, isLarge: false };
}
