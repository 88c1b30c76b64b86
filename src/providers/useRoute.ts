import { useCallback, useMemo } from 'react';
import { adapterStatusOf } from '../services/navigation/adapterStatus';
import {
  holdRouteForGuide,
  takeHeldRoute,
  useHeldDestination,
} from '../services/navigation/routeWithoutAdapter';
import type { RouteDestination, RouteSnapshot } from '../services/routing/routeSnapshot';
import { useDevSettings, useRouteSnapshot, useRuntime, useVehicleLinkValue } from './runtime';

export interface RouteActions {
  /** Leads there at once, or holds the destination until the driver agrees to follow the route exactly. */
  startRoute(destination: RouteDestination): void;
  stopRoute(): void;
  chooseAlternative(index: number): void;
}

export function useRoute(): RouteActions & { route: RouteSnapshot | null } {
  return { route: useRouteSnapshot(), ...useRouteActions() };
}

/** For what shows little of the route: it changes with every position. */
export function useRouteActions(): RouteActions {
  const { routes } = useRuntime();
  const withoutAdapter = useWithoutAdapter();
  const startRoute = useCallback(
    (destination: RouteDestination) => {
      if (!withoutAdapter) return routes.start(destination);
      routes.stop();
      holdRouteForGuide(destination);
    },
    [routes, withoutAdapter],
  );
  const others = useMemo(
    () => ({
      stopRoute() {
        takeHeldRoute();
        routes.stop();
      },
      chooseAlternative: (index: number) => routes.chooseAlternative(index),
    }),
    [routes],
  );
  return { startRoute, ...others };
}

/** The position is carried on without any car data, which works only along a route. */
export function useWithoutAdapter(): boolean {
  const { phoneOnly } = useDevSettings();
  const adapter = useVehicleLinkValue(adapterStatusOf);
  return phoneOnly && adapter !== 'on';
}

/** The destination that waits for the driver's word. */
export function useHeldRoute(): {
  destination: RouteDestination | null;
  confirm(): void;
  cancel(): void;
} {
  const { routes, recorder } = useRuntime();
  const destination = useHeldDestination();
  const answers = useMemo(
    () => ({
      confirm() {
        const agreed = takeHeldRoute();
        if (!agreed) return;
        recorder.note('route without an adapter: the driver will follow it');
        routes.start(agreed);
      },
      cancel: () => void takeHeldRoute(),
    }),
    [routes, recorder],
  );
  return { destination, ...answers };
}
