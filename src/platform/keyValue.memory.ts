const texts = new Map<string, string>();
let failure: Error | null = null;

export const fake = {
  /** Every write throws this error until null is set. */
  failWrites(error: Error | null) {
    failure = error;
  },
  /** The keys written so far. */
  keys: () => [...texts.keys()],
  reset() {
    failure = null;
    texts.clear();
  },
};

export function getText(key: string): string | null {
  return texts.get(key) ?? null;
}

export function setText(key: string, text: string): void {
  if (failure) throw failure;
  texts.set(key, text);
}

export async function getTextAsync(key: string): Promise<string | null> {
  return getText(key);
}

export async function setTextAsync(key: string, text: string): Promise<void> {
  setText(key, text);
}
