import { useNews, useRuntime } from '../../providers/runtime';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';

interface ShownRoute {
  route: RouteSnapshot | null;
  /** Time of the shown position, UTC ms. */
  nowMs: number;
}

/**
 * The route for a card that shows only this of it. Its texts change far less often than the route, which follows each
 * position; the time of arrival changes though the car stands.
 */
export function useShownRoute(shown: (route: RouteSnapshot, nowMs: number) => unknown): ShownRoute {
  const { routes, position } = useRuntime();
  const read = () => {
    const route = routes.getSnapshot();
    const nowMs = position.getSnapshot()?.timestamp ?? 0;
    return { route, nowMs, text: route && JSON.stringify(shown(route, Math.max(nowMs, Date.now()))) };
  };
  return useNews({ subscribe: routes.subscribe, getSnapshot: read }, isSameText);
}

const isSameText = (a: { text: string | null }, b: { text: string | null }) => a.text === b.text;
