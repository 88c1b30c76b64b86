const secrets = new Map<string, string>();
let failure: Error | null = null;

export const fake = {
  /** Every call rejects with this error until null is set. */
  fail(error: Error | null) {
    failure = error;
  },
  reset() {
    failure = null;
    secrets.clear();
  },
};

export async function getSecret(name: string): Promise<string | null> {
  if (failure) throw failure;
  return secrets.get(name) ?? null;
}

export async function setSecret(name: string, value: string): Promise<void> {
  if (failure) throw failure;
  secrets.set(name, value);
}

export async function removeSecret(name: string): Promise<void> {
  if (failure) throw failure;
  secrets.delete(name);
}

export function randomBytes(count: number): Uint8Array {
  return Uint8Array.from({ length: count }, () => Math.floor(Math.random() * 256));
}
