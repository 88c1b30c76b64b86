/** Ends a subscription; calling it again does nothing. */
export type Unsubscribe = () => void;

/** The listeners of one kind of event. One that throws is logged and never stops the others. */
export class Emitter<Args extends unknown[] = []> {
  private readonly subscriptions = new Set<{ listener: (...args: Args) => void }>();

  get size(): number {
    return this.subscriptions.size;
  }

  /** A function of its own, so that it can be handed on. */
  readonly on = (listener: (...args: Args) => void): Unsubscribe => {
    // A record of its own, so that the same function subscribed twice is called twice and removed once.
    const subscription = { listener };
    this.subscriptions.add(subscription);
    return () => {
      this.subscriptions.delete(subscription);
    };
  };

  /** Who subscribes during the event waits for the next one; who leaves during it is not called any more. */
  emit(...args: Args): void {
    for (const subscription of [...this.subscriptions]) {
      if (!this.subscriptions.has(subscription)) continue;
      try {
        subscription.listener(...args);
      } catch (error) {
        console.error('listener failed', error);
      }
    }
  }

  clear(): void {
    this.subscriptions.clear();
  }
}
