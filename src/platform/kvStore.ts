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
