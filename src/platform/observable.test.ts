import { beforeEach, expect, test } from 'vitest';
import { fake, getText, setText } from './keyValue.memory';
import { json, jsonRecord, observable, storedValue, word } from './observable';

beforeEach(fake.reset);

test('listeners hear of each change, and of nothing else', () => {
  const { get, set, subscribe } = observable<{ to: string } | null>(null);
  const heard: unknown[] = [];
  const leave = subscribe(() => heard.push(get()));
  const route = { to: 'Odesa' };
  set(route);
  set(route);
  set(null);
  leave();
  set(route);
  expect(heard).toEqual([route, null]);
});

const margins = jsonRecord({ chime: true, marginKph: 15 }, { marginKph: kph => [5, 15].includes(kph) });

test.each([
  [word('system', 'uk'), 'uk', 'uk'],
  [word('system', 'uk'), '"uk"', 'system'],
  [json(false), 'true', true],
  [json(false), '"true"', false],
  [json(0.8, volume => volume <= 1), '1.4', 0.8],
  [json<string[]>([]), '{"length":1}', []],
  [json<string | null>(null, name => name !== ''), '"home"', 'home'],
  [margins, '{"chime":false,"marginKph":7,"other":1}', { chime: false, marginKph: 15 }],
  [margins, '{"chime":null,"marginKph":5}', { chime: true, marginKph: 5 }],
  [margins, 'null', { chime: true, marginKph: 15 }],
  [margins, '{"chime":fal', { chime: true, marginKph: 15 }],
  [jsonRecord({ skipped: null }), '{}', { skipped: null }],
])('%o reads %s as %o', (form, text, value) => {
  setText('setting', text);
  expect(storedValue<unknown>('setting', form).get()).toEqual(value);
});

test('a stored value keeps its identity, follows the store and outlasts the app', () => {
  const setting = storedValue('setting', margins);
  setting.set({ ...setting.get(), marginKph: 5 });
  expect(getText('setting')).toBe('{"chime":true,"marginKph":5}');
  expect(setting.get()).toBe(setting.get());
  expect(storedValue('setting', margins).get()).toEqual(setting.get());
  fake.reset();
  expect(setting.get()).toBe(margins.fallback);
});

test('what could not be written holds until the app ends', () => {
  const setting = storedValue('setting', json(false));
  const heard: boolean[] = [];
  setting.subscribe(() => heard.push(setting.get()));
  fake.failWrites(new Error('disk full'));
  expect(() => setting.set(true)).toThrow('disk full');
  expect([setting.get(), heard]).toEqual([true, [true]]);
  expect(storedValue('setting', json(false)).get()).toBe(false);
});
