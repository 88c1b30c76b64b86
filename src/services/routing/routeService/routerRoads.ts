import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import { haversineM } from '../../../nav/geo/geodesy';
import { RouteLine } from '../routeLine';
import { SNAP_RADIUS_M } from '../search/snapping';
import { cancelAllJobs } from './jobs';
import { leadBy, publish, type RouteState } from './routeState';

type Roads = NonNullable<RouteState['roads']>;

/** Tiles that the router's graph keeps while it works, and while it has nothing to do. */
export const ROUTER_CACHE_TILES = 512;
export const ROUTER_IDLE_TILES = 32;

/** Plane geometry is true only near the origin of its frame. */
const FRAME_REACH_M = 30_000;

/**
 * The roads for a new plan from the car to these places: those of the map in use. A route that is under way stays on
 * the map it was planned on while only that one can lead there.
 */
export function openRoads(s: RouteState, position: LatLon, places: readonly LatLon[]): Roads | null {
  if (isOutOfUse(s)) {
    if (s.route) changeMap(s, position, places);
    else closeRoads(s);
  }
  // Whoever was told of the change may have ended the route.
  if (!s.ended) s.roads ??= openMapInUse(s, position);
  return s.roads;
}

function openMapInUse({ deps }: RouteState, position: LatLon): Roads | null {
  const router = deps.openGraph();
  if (!router) return null;
  const frame = new LocalFrame(position);
  router.graph.setFrame(frame);
  return { key: router.key, graph: router.graph, frame, close: () => router.close() };
}

function changeMap(s: RouteState, position: LatLon, places: readonly LatLon[]): void {
  const roads = openMapInUse(s, position);
  if (!roads || ![position, ...places].every(place => hasRoadsAt(roads, place))) {
    roads?.close();
    return;
  }
  closeRoads(s);
  s.roads = roads;
  leadBy(s, s.route!, null);
  s.left = null;
  stopJobs(s);
}

/** Regions are no rectangles: much of a graph's grid lies in the regions around it, and is empty. */
function hasRoadsAt({ graph, frame }: Roads, place: LatLon): boolean {
  return graph.tileAt(place) >= 0 && graph.tilesAround(...frame.toEnu(place), SNAP_RADIUS_M).length > 0;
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
  roads.frame = new LocalFrame(position);
  roads.graph.setFrame(roads.frame);
  stopJobs(s);
}

/** Ends the jobs that work on roads which are no more as they were. */
function stopJobs(s: RouteState): void {
  cancelAllJobs(s);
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
