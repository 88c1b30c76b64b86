import { useEffect } from 'react';
import type { Place } from '../../nav/search/place';
import { parseQuery } from '../../nav/search/query';
import { useRuntime } from '../../providers/runtime';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';

/** So many places of a list, the first, are asked for their detour; each takes a search of its own. */
export const DETOURS_ASKED = 10;

/** Has the route work out what a stop at each of the first places would cost, as long as they are shown. */
export function useDetours(places: readonly Place[], isActive: boolean): void {
  const { routes } = useRuntime();
  const asked = isActive ? places.slice(0, DETOURS_ASKED) : [];
  const ids = asked.map(({ id }) => id).join('|');
  // biome-ignore lint/correctness/useExhaustiveDependencies: an id tells the whole place.
  useEffect(() => {
    if (!ids) return;
    routes.estimateDetours(asked.map(({ id, lat, lon }) => ({ key: id, lat, lon })));
    return () => routes.clearEstimates();
  }, [ids, routes]);
}

/**
 * The smallest detour first, once all that were asked for have an answer. Who types a house number wants that house,
 * though the next one may lie nearer the way.
 */
export function byDetour(places: Place[], estimates: RouteSnapshot['estimates'], typed: string): Place[] {
  if (parseQuery(typed).house !== null) return places;
  const asked = places.slice(0, DETOURS_ASKED);
  if (!estimates || asked.some(({ id }) => estimates[id] === undefined)) return places;
  const detourS = ({ id }: Place) => estimates[id] ?? Number.MAX_VALUE;
  return [...asked.toSorted((a, b) => detourS(a) - detourS(b)), ...places.slice(DETOURS_ASKED)];
}
