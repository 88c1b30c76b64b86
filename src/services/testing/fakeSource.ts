import { observable } from '../../platform/observable';

/** A service that publishes what the test sets. */
export function fakeSource<T>(first: T) {
  const { get, set, subscribe } = observable(first);
  return { getSnapshot: get, subscribe, set };
}
