import { expect, test } from 'vitest';
import {
  discoveredProfile,
  type FoundSpeed,
  fieldKeys,
  foundKey,
  foundSpeed,
  type SpeedField,
  speedKey,
} from './foundSpeed';

const KEY = 'found/1d0/8/b0be16s0x0.01o0+b2be16s0x0.01o0+b4be16s0x0.01o0+b6be16s0x0.01o0/w1032';

const found = (...fields: Partial<SpeedField>[]): FoundSpeed => ({
  ...{ id: 0x1d0, len: 8, pairs: 120, rangeKph: 50 },
  fields: fields.map((field, i) => ({
    ...{ byte: 2 * i, endian: 'be', shift: 0, bits: 16, kphPerCount: 0.01, offset: 0, r: 0.999 },
    ...field,
  })),
});

test('a key reads back as what it names, and nothing else is taken for one', () => {
  expect(foundKey(foundSpeed(KEY)!)).toBe(KEY);
  expect(speedKey(KEY)).toBe(KEY.slice(0, -6));
  expect(speedKey('mazda/mazda/w1032')).toBe('mazda/mazda/w1032');
  const wrong = [KEY.replace('w1032', 'w1123'), KEY.replace('x0.01', 'x0.0100'), `${KEY}+`, 'found/1d0/8/'];
  expect(wrong.map(foundSpeed)).toEqual([null, null, null, null]);
});

test.each<[string, Partial<SpeedField>[], string[]]>([
  ['a common scale', [{ kphPerCount: 0.0101 }], ['b0be16s0x0.01o0']],
  ['a scale of its own', [{ kphPerCount: 0.0123456 }], ['b0be16s0x0.01235o0']],
  ['one zero', [{ offset: 102 }, { offset: 250 }], ['b0be16s0x0.01o200', 'b2be16s0x0.01o200']],
  ['two zeros', [{ offset: 0 }, { offset: 1000 }], ['b0be16s0x0.01o0', 'b2be16s0x0.01o1000']],
])('fitted fields are tidied to %s', (_, fields, keys) => {
  expect(fieldKeys(found(...fields))).toEqual(keys);
});

test('the profile reads each wheel from its field, and never a negative speed', () => {
  const { wheels, speed } = discoveredProfile('unknown', foundSpeed(KEY)!);
  // 36, 72, 18 and 0 km/h.
  const data = [0x0e, 0x10, 0x1c, 0x20, 0x07, 0x08, 0, 0];
  expect(wheels?.map(({ read }) => read(data))).toEqual([20, 10, 0, 5]);
  expect(speed[0].read(data)).toBe(8.75);
  expect(speed[0].read(data.slice(2))).toBeNaN();
  const [below] = discoveredProfile('unknown', found({ offset: 500 })).speed;
  expect(below.read(data.slice(6).concat(data.slice(0, 6)))).toBe(0);
});
