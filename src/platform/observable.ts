import { useSyncExternalStore } from 'react';
import { Emitter, type Unsubscribe } from './emitter';
import { getText, setText } from './keyValue';

/** One app-wide value. Its functions stand alone: `export const { get: isMuted, set: setMuted } = …`. */
export interface Observable<T> {
  /** The same object until the value changes. */
  get(): T;
  set(next: T): void;
  /** The listener is called after each change. */
  subscribe(listener: () => void): Unsubscribe;
  /** For components: draws again after each change. */
  useValue(): T;
}

/** Lasts as long as the app runs. */
export function observable<T>(first: T): Observable<T> {
  let current = first;
  const keep = (next: T) => {
    current = next;
  };
  return announcing(() => current, keep);
}

/** How a value is kept as text: `word`, `json`, `jsonRecord`, or a form of its own. */
export interface StoredForm<T> {
  /** The value while nothing readable is stored. */
  fallback: T;
  /** The text may come from an older build or be damaged; an exception means the fallback. */
  read(text: string): T;
  write(value: T): string;
}

/**
 * Outlasts the app in the key-value store. A value that can't be written holds until the app ends; `set` then throws the
 * store's error.
 */
export function storedValue<T>(key: string, form: StoredForm<T>): Observable<T> {
  // The store is the truth; its text is read anew only when it is another one.
  let text: string | null = null;
  let current = form.fallback;
  const get = () => {
    const stored = textOf(key);
    if (stored !== text) {
      text = stored;
      current = stored === null ? form.fallback : readOr(form, stored);
    }
    return current;
  };
  const keep = (next: T) => {
    current = next;
    const written = form.write(next);
    setText(key, written);
    text = written;
  };
  return announcing(get, keep);
}

/** One of these words, stored bare; the first is the fallback. */
export function word<Word extends string>(...words: [Word, ...Word[]]): StoredForm<Word> {
  const [fallback] = words;
  return {
    fallback,
    read: text => words.find(known => known === text) ?? fallback,
    write: value => value,
  };
}

/** JSON of the fallback's type that passes the check. A fallback of null tells no type: there the check has to. */
export function json<T>(fallback: T, isValid?: (value: T) => boolean): StoredForm<T> {
  return {
    fallback,
    read: text => checked(JSON.parse(text), fallback, isValid),
    write: value => JSON.stringify(value),
  };
}

/** A record as JSON. A field that is missing, of another type or fails its check has its default. */
export function jsonRecord<T extends object>(
  defaults: T,
  checks: { [Name in keyof T]?: (value: T[Name]) => boolean } = {},
): StoredForm<T> {
  const names = Object.keys(defaults) as (keyof T)[];
  return {
    fallback: defaults,
    read: text => {
      const stored = JSON.parse(text);
      const record = { ...defaults };
      for (const name of names) record[name] = checked(stored[name], defaults[name], checks[name]);
      return record;
    },
    write: value => JSON.stringify(value),
  };
}

function checked<T>(value: unknown, fallback: T, isValid: (value: T) => boolean = () => true): T {
  const isOfType = fallback === null ? value !== undefined : kindOf(value) === kindOf(fallback);
  return isOfType && isValid(value as T) ? (value as T) : fallback;
}

function kindOf(value: unknown): string {
  if (value === null) return 'null';
  return Array.isArray(value) ? 'array' : typeof value;
}

function textOf(key: string): string | null {
  try {
    return getText(key);
  } catch {
    // A store that can't be read is as good as an empty one: the app goes on with the fallback.
    return null;
  }
}

function readOr<T>(form: StoredForm<T>, text: string): T {
  try {
    return form.read(text);
  } catch {
    return form.fallback;
  }
}

function announcing<T>(get: () => T, keep: (next: T) => void): Observable<T> {
  const changed = new Emitter();
  return {
    get,
    set(next) {
      const before = get();
      try {
        keep(next);
      } finally {
        if (!Object.is(before, next)) changed.emit();
      }
    },
    subscribe: changed.on,
    useValue: () => useSyncExternalStore(changed.on, get, get),
  };
}
