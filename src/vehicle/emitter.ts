/** Listeners of one kind of event. A listener that throws is logged and never stops the others. */
export class Emitter<Args extends unknown[]> {
  private readonly listeners = new Set<{ call: (...args: Args) => void }>();

  /** Returns the remover; calling it again does nothing. */
  on(listener: (...args: Args) => void): () => void {
    // A record of its own, so that the same function subscribed twice is called twice and removed once.
    const entry = { call: listener };
    this.listeners.add(entry);
    return () => {
      this.listeners.delete(entry);
    };
  }

  emit(...args: Args): void {
    for (const listener of this.listeners) {
      try {
        listener.call(...args);
      } catch (error) {
        console.error('listener failed', error);
      }
    }
  }

  clear(): void {
    this.listeners.clear();
  }
}
