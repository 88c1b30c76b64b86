import type { Unsubscribe } from './errors';

export interface Listeners<Event> {
  readonly size: number;
  add(listener: (event: Event) => void): Unsubscribe;
  emit(event: Event): void;
}

/** The subscribers of one event. One that throws keeps the others from nothing. */
export function createListeners<Event>(): Listeners<Event> {
  const subscriptions = new Set<{ listener: (event: Event) => void }>();
  return {
    get size() {
      return subscriptions.size;
    },
    add(listener) {
      const subscription = { listener };
      subscriptions.add(subscription);
      return () => {
        subscriptions.delete(subscription);
      };
    },
    emit(event) {
      for (const subscription of [...subscriptions]) {
        if (!subscriptions.has(subscription)) continue;
        try {
          subscription.listener(event);
        } catch (error) {
          console.error('listener failed', error);
        }
      }
    },
  };
}
