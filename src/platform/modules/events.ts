import { Emitter } from '../emitter';

/** Events by name, as the device modules raise them. */
export interface Events<E> {
  addListener<K extends keyof E>(name: K, handler: (event: E[K]) => void): { remove(): void };
}

export interface EventSource<E> extends Events<E> {
  emit<K extends keyof E>(name: K, event: E[K]): void;
  /** How many handlers the event has. */
  count(name: keyof E): number;
}

export function createEvents<E>(): EventSource<E> {
  const byName: { [K in keyof E]?: Emitter<[E[K]]> } = {};
  const listenersOf = <K extends keyof E>(name: K): Emitter<[E[K]]> => {
    byName[name] ??= new Emitter<[E[K]]>();
    return byName[name];
  };
  return {
    addListener: (name, handler) => ({ remove: listenersOf(name).on(handler) }),
    emit: (name, event) => listenersOf(name).emit(event),
    count: name => listenersOf(name).size,
  };
}
