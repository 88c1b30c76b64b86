import { expect, test } from 'vitest';
import { fake, setText } from './keyValue.memory';
import { kvStore } from './kvStore';

test('stored values read back at once, damaged ones as null', () => {
  kvStore.setJson('car', { vin: 'X' });
  expect(kvStore.getJson('car')).toEqual({ vin: 'X' });
  setText('car', '{"vin":');
  expect([kvStore.getJson('car'), kvStore.getJson('nothing')]).toEqual([null, null]);
  fake.failWrites(new Error('full'));
  expect(() => kvStore.setJson('car', 1)).toThrow('full');
});
