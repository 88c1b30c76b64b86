import { observable } from '../../platform/observable';
import type { RouteService } from '../routing/routeService';
import type { NewRouteStop, RouteSnapshot, RouteStop } from '../routing/routeSnapshot';
import { takeHeldRoute } from './routeWithoutAdapter';

/** How long the driver can take a change back. */
export const TRIP_UNDO_MS = 10_000;

/** A change of the trip that can be taken back. */
export interface TripUndoOffer {
  id: number;
  kind: 'stop' | 'route';
  /** Name of the new stop or destination. */
  name: string | null;
  undo(): void;
  /** Key of the added stop. */
  stopKey?: string;
}

const current = observable<TripUndoOffer | null>(null);
let lastId = 0;
let offeredAt = 0;

/** The last change alone can be taken back. */
export const tripUndo = {
  getSnapshot: current.get,
  subscribe: current.subscribe,
  offer(change: Omit<TripUndoOffer, 'id'>): void {
    lastId += 1;
    offeredAt = Date.now();
    current.set({ id: lastId, ...change });
  },
  take(): void {
    const offer = current.get();
    current.set(null);
    offer?.undo();
  },
  /** To be told which stops the route has: one that is gone, or whose route is, can't be taken back. */
  follow(stops: readonly RouteStop[]): void {
    const { stopKey } = current.get() ?? {};
    if (stopKey !== undefined && !stops.some(({ key }) => key === stopKey)) current.set(null);
  },
  /** To be told when the app is back on the screen. No timer runs while the phone sleeps. */
  wake(): void {
    if (Date.now() - offeredAt >= TRIP_UNDO_MS) current.set(null);
  },
  /** Without an id whatever is on offer; the end of an older offer leaves a newer one alone. */
  clear(id?: number): void {
    if (id === undefined || id === current.get()?.id) current.set(null);
  },
};

export const useTripUndo = current.useValue;

/** False when the route takes no other stop. */
export function addStopWithUndo(
  routes: Pick<RouteService, 'addStop' | 'removeStop'>,
  stop: NewRouteStop,
): boolean {
  const stopKey = stop.key ?? `u${Date.now().toString(36)}-${lastId + 1}`;
  if (!routes.addStop({ ...stop, key: stopKey })) return false;
  tripUndo.offer({ kind: 'stop', name: stop.name ?? null, undo: () => routes.removeStop(stopKey), stopKey });
  return true;
}

/** To be called before another destination takes the place of the route. */
export function offerRouteUndo(
  routes: Pick<RouteService, 'start'>,
  previous: RouteSnapshot | null,
  name: string | null,
): void {
  if (!previous || previous.status === 'failed') return;
  const { destination, stops } = previous;
  const undo = () => {
    takeHeldRoute();
    routes.start(destination, { stops });
  };
  tripUndo.offer({ kind: 'route', name, undo });
}
