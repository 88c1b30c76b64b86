import { observable } from '../../platform/observable';
import type { RouteDestination } from '../routing/routeSnapshot';

/**
 * The destination that waits for the driver's word. Without an adapter the position is carried along the route by the
 * car's turns alone, so the driver has to promise to follow it.
 */
const held = observable<RouteDestination | null>(null);

export const { get: heldRoute, subscribe: onHeldRoute, useValue: useHeldDestination } = held;

export function holdRouteForGuide(destination: RouteDestination): void {
  // A copy, so that the same place picked once more is news too.
  held.set({ ...destination });
}

/** Whoever takes it decides on it. */
export function takeHeldRoute(): RouteDestination | null {
  const destination = held.get();
  held.set(null);
  return destination;
}
