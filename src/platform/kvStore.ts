import { getText, setText } from './keyValue';

/** Settings and small remembered state as JSON under text keys, read and written at once. */
export interface KvStore {
  /** Null when nothing is stored, or when the stored text is damaged. */
  getJson<T>(key: string): T | null;
  setJson(key: string, value: unknown): void;
}

export const kvStore: KvStore = {
  getJson<T>(key: string): T | null {
    try {
      const text = getText(key);
      return text === null ? null : (JSON.parse(text) as T);
    } catch {
      return null;
    }
  },
  setJson(key, value) {
    setText(key, JSON.stringify(value));
  },
};
