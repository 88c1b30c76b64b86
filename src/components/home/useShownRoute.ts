import { useMemo } from 'react';
import { useNews, useRuntime } from '../../providers/runtime';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';

/** A car that stands may tell nothing for long, while its arrival gets later. */
const CLOCK_EVERY_MS = 15_000;

/**
 * The route for a card that shows only this of it at a time, UTC ms. Its texts change far less often than the route,
 * which follows each position.
 */
export function useShownRoute(shown: (route: RouteSnapshot, nowMs: number) => unknown): RouteSnapshot | null {
  const { routes } = useRuntime();
  const subscribe = useMemo(
    () => (listener: () => void) => {
      const end = routes.subscribe(listener);
      const clock = setInterval(listener, CLOCK_EVERY_MS);
      return () => {
        end();
        clearInterval(clock);
      };
    },
    [routes],
  );
  const read = () => {
    const route = routes.getSnapshot();
    return { route, text: route && JSON.stringify(shown(route, Date.now())) };
  };
  return useNews({ subscribe, getSnapshot: read }, isSameText).route;
}

const isSameText = (a: { text: string | null }, b: { text: string | null }) => a.text === b.text;
