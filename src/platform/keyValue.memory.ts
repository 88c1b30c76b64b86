const texts = new Map<string, string>();
let failure: Error | null = null;
let readFailure: Error | null = null;

export const fake = {
  /** Every write throws this error until null is set. */
  failWrites(error: Error | null) {
    failure = error;
  },
  /** So does every reading. */
  failReads(error: Error | null) {
    readFailure = error;
  },
  /** The keys written so far. */
  keys: () => [...texts.keys()],
  reset() {
    failure = null;
    readFailure = null;
    texts.clear();
  },
};

export function getText(key: string): string | null {
  if (readFailure) throw readFailure;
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
