import { getText, setText } from './keyValue';

/** Settings and small remembered state as JSON under text keys, read and written at once. */
export interface KvStore {
  /** Null when nothing is stored, or when the stored text is damaged. */
  getJson<T>(key: string): T | null;
  setJson(key: string, value: unknown): void;
}

export const kvStore = kvStoreOver(getText, setText);

/** Holds what it is told in these texts, for as long as they live. */
export function memoryStore(texts = new Map<string, string>()): KvStore {
  return kvStoreOver(
    key => texts.get(key) ?? null,
    (key, text) => texts.set(key, text),
  );
}

/** For services that must go on with a full disk: what it has no room for lasts until the app ends. */
export function forgiving(store: KvStore): KvStore {
  const unstored = new Map<string, string>();
  const memory = memoryStore(unstored);
  return {
    getJson: key => (unstored.has(key) ? memory : store).getJson(key),
    setJson(key, value) {
      try {
        store.setJson(key, value);
        unstored.delete(key);
      } catch (error) {
        if (!unstored.has(key)) console.warn(`${key} is not stored`, error);
        memory.setJson(key, value);
      }
    },
  };
}

export function kvStoreOver(
  read: (key: string) => string | null,
  write: (key: string, text: string) => void,
): KvStore {
  return {
    getJson<T>(key: string): T | null {
      try {
        const text = read(key);
        return text === null ? null : (JSON.parse(text) as T);
      } catch {
        return null;
      }
    },
    setJson: (key, value) => write(key, JSON.stringify(value)),
  };
}
