import type { LatLon } from '../../../nav/geo/frame';
import type { KvStore } from '../../../platform/kvStore';
import type { RouteDestination, RouteStop } from '../routeSnapshot';
import type { RouteState } from './routeState';

const KEY = 'route.active';
const FRESH_MS = 12 * 3_600_000;

interface SavedRoute {
  destination: RouteDestination;
  stops: RouteStop[];
  /** UTC. */
  savedAt: number;
}

export function saveRoute({ deps, snapshot }: Pick<RouteState, 'deps' | 'snapshot'>): void {
  const { destination, stops } = snapshot;
  write(deps.store, { destination, stops, savedAt: deps.now() });
}

export function forgetRoute(store: KvStore | undefined): void {
  write(store, null);
}

/** A full disk costs the route its life after a restart, no more. */
function write(store: KvStore | undefined, saved: SavedRoute | null): void {
  try {
    store?.setJson(KEY, saved);
  } catch (error) {
    console.warn(`route not saved: ${(error as Error).message}`);
  }
}

/** The route that the last run of the app left behind, while it is worth going on with. */
export function readSavedRoute(store: KvStore | undefined, nowMs: number): SavedRoute | null {
  const saved = store?.getJson<Partial<SavedRoute>>(KEY);
  if (!saved?.destination || !isPlace(saved.destination)) return null;
  const { destination, savedAt = Number.NEGATIVE_INFINITY } = saved;
  if (!(nowMs - savedAt < FRESH_MS)) return null;
  const stops = Array.isArray(saved.stops) ? saved.stops.filter(isPlace) : [];
  return { destination, stops, savedAt };
}

function isPlace(place: LatLon | null): boolean {
  return Number.isFinite(place?.lat) && Number.isFinite(place?.lon);
}
