import type { Unsubscribe } from '../platform/emitter';

/**
 * What another service publishes: the same object until it changes. Both functions stand alone, without the service
 * before them.
 */
export interface Source<T> {
  getSnapshot(): T;
  /** The listener is called after each change. */
  subscribe(listener: () => void): Unsubscribe;
}
