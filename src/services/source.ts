import type { Unsubscribe } from '../platform/errors';

/** What another service publishes: the same object until it changes. */
export interface Source<T> {
  getSnapshot(): T;
  /** The listener is called after each change. */
  subscribe(listener: () => void): Unsubscribe;
}
