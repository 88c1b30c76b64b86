import type { KvStore } from './kvStore';

type Test = (value: unknown) => boolean;
type StandIn<Value> = readonly [fits: Test, otherwise: Value];

/**
 * What this build expects in the fields of a stored record: a test, and what stands in for a value that fails it.
 * Where nothing can stand in, the record is of no use without the field.
 */
export type Fields<T> = { [Name in keyof T]-?: Test | StandIn<T[Name]> };

/**
 * One stored record with every field as expected, or null when it is of no use. Damage or another build may have left
 * anything there, which must not keep the app from starting. Fields that this build doesn't know stay as they are, and
 * so outlast the next write.
 */
export function mended<T extends object>(stored: unknown, fields: Fields<T>): T | null {
  if (!isRecord(stored)) return null;
  const record: Record<string, unknown> = { ...stored };
  for (const [name, field] of Object.entries<Test | StandIn<unknown>>(fields)) {
    const [fits, ...standIn] = typeof field === 'function' ? [field] : field;
    if (fits(record[name])) continue;
    if (standIn.length === 0) return null;
    record[name] = standIn[0];
  }
  return record as T;
}

/** The usable records of a stored list; null when there is no list. */
export function getRecords<T extends object>(store: KvStore, key: string, fields: Fields<T>): T[] | null {
  const stored = store.getJson<unknown>(key);
  return Array.isArray(stored) ? stored.flatMap(entry => mended(entry, fields) ?? []) : null;
}

/** A stored record that is there in any case, since something stands in for every field. */
export function getRecord<T extends object>(
  store: KvStore,
  key: string,
  fields: { [Name in keyof T]-?: StandIn<T[Name]> },
): T {
  return mended<T>(store.getJson(key), fields) ?? mended<T>({}, fields)!;
}

/** What is stored by name, as of each car by its VIN, as far as it is usable. */
export function getNamed<T>(store: KvStore, key: string, isUsable: Test): Record<string, T | undefined> {
  return usableOf(store.getJson(key), isUsable);
}

export function usableOf<T>(stored: unknown, isUsable: Test): Record<string, T> {
  const entries = isRecord(stored) ? Object.entries(stored) : [];
  return Object.fromEntries(entries.filter(([, value]) => isUsable(value)));
}

export const isRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
export const isText: Test = value => typeof value === 'string';
export const isNumber: Test = value => Number.isFinite(value);
export const isFlag: Test = value => typeof value === 'boolean';

export function isListOf(test: Test): Test {
  return value => Array.isArray(value) && value.every(test);
}

/** A record of which nothing can be mended. */
export function isRecordOf(tests: Record<string, Test>): Test {
  return value => mended(value, tests) !== null;
}

export function orNull(test: Test): Test {
  return value => value === null || test(value);
}

/** For a field that may be missing, and is better missing than wrong. */
export function optional(test: Test): StandIn<undefined> {
  return [value => value === undefined || test(value), undefined];
}
