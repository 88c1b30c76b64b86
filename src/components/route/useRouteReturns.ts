import { useCallback, useRef, useState } from 'react';
import { useFocusEvents } from '../../platform/screens';
import { useRuntime } from '../../providers/runtime';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';
import { takeSavedLast } from './savedPlaces';

/** Another text, another trip. */
function tripOf(route: RouteSnapshot | null): string {
  if (!route) return '';
  const { destination, stops } = route;
  return `${destination.lat},${destination.lon}|${stops.map(({ key }) => key).join()}`;
}

/** What has changed while other screens lay above: the trip, or the saved places, of which the last one lights up. */
export function useRouteReturns(onTripChanged: () => void) {
  const { routes } = useRuntime();
  const left = useRef<string | null>(null);
  const [flashId, setFlashId] = useState<string | null>(null);
  const flashSaved = () => setFlashId(before => takeSavedLast() ?? before);
  useFocusEvents({
    onFocus() {
      if (left.current !== null && left.current !== tripOf(routes.getSnapshot())) onTripChanged();
      flashSaved();
    },
    onBlur() {
      left.current = tripOf(routes.getSnapshot());
    },
  });
  return { flashId, flashSaved, endFlash: useCallback(() => setFlashId(null), []) };
}
