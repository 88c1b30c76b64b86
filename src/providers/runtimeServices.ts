import type { Unsubscribe } from '../platform/errors';
import { observable } from '../platform/observable';
import type { ShownPosition } from '../services/position/shownPosition';

/** What this room's hooks use of the running app. */
export interface RuntimeServices {
  position: { getSnapshot(): ShownPosition | null; subscribe(listener: () => void): Unsubscribe };
  recorder: { note(text: string): void };
}

const running = observable<RuntimeServices | null>(null);

/** Called once, by whoever builds the services. */
export const provideServices = running.set;

export function runtimeServices(): RuntimeServices {
  const services = running.get();
  if (!services) throw new Error('The services are not built yet.');
  return services;
}
