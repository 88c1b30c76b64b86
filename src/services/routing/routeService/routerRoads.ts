import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import { haversineM } from '../../../nav/geo/geodesy';
import { RouteLine } from '../routeLine';
import { cancelAllJobs } from './jobs';
import { publish, type RouteState } from './routeState';

/** Tiles that the router's graph keeps while it works, and while it has nothing to do. */
export const ROUTER_CACHE_TILES = 512;
export const ROUTER_IDLE_TILES = 32;

/** Plane geometry is true only near the origin of its frame. */
const FRAME_REACH_M = 30_000;

/** Opens the road graph unless it is open. A new route takes no graph over that is out of use by now. */
export function openRoads(s: RouteState, position: LatLon): RouteState['roads'] {
  if (!s.route && isOutOfUse(s)) closeRoads(s);
  if (!s.roads) {
    const router = s.deps.openGraph();
    if (!router) return null;
    const frame = new LocalFrame(position);
    router.graph.setFrame(frame);
    s.roads = { key: router.key, graph: router.graph, frame, close: () => router.close() };
  }
  return s.roads;
}

/** Another map is in use since the graph was opened, or none. */
function isOutOfUse({ roads, deps }: RouteState): boolean {
  return roads !== null && deps.graphKey !== undefined && deps.graphKey() !== roads.key;
}

/** Takes the open graph from a route that is about to end: opening a file anew would hold up the page. */
export function takeRoads(s: RouteState): RouteState['roads'] {
  const { roads } = s;
  s.roads = null;
  return roads;
}

export function closeRoads(s: RouteState): void {
  s.roads?.close();
  s.roads = null;
}

/** Frees the memory of a graph that has nothing to do for now. */
export function restRoads(s: RouteState): void {
  s.roads?.graph.trim(ROUTER_IDLE_TILES);
}

/**
 * Moves the frame to the car before a new plan is searched for. At other times it has to stay: the plan that is
 * followed and the jobs measure places on roads in it.
 */
export function keepFrameNear(s: RouteState, position: LatLon): void {
  const { roads } = s;
  if (!roads || haversineM(roads.frame.origin, position) <= FRAME_REACH_M) return;
  cancelAllJobs(s);
  roads.frame = new LocalFrame(position);
  roads.graph.setFrame(roads.frame);
  const { along, estimates } = s.snapshot;
  if (estimates) publish(s, { estimates: undefined });
  if (along?.status === 'searching') publish(s, { along: { ...along, status: 'done' } });
}

/** The line of the plan that is followed. */
export function lineOf(s: RouteState): RouteLine {
  const { plan } = s.route!;
  if (s.line?.plan !== plan) s.line = new RouteLine(plan);
  return s.line;
}
