/*
 * Checks that a found speed message survives the way into its text key and back, that tidying
 * fitted fields settles after one pass, and that the profile made from them reads the right
 * speeds. Most cases start from one message of four 16-bit wheel fields.
 */
import { expect, test } from 'vitest';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import {
  discoveredProfile,
  type FoundSpeed,
  fieldKeys,
  foundKey,
  foundSpeed,
  type SpeedField,
  speedKey,
  tidy,
} from './foundSpeed';

const KEY = 'found/1d0/8/b0be16s0x0.01o0+b2be16s0x0.01o0+b4be16s0x0.01o0+b6be16s0x0.01o0/w1032';

const found = (...fields: Partial<SpeedField>[]): FoundSpeed => ({
  id: 0x1d0,
  len: 8,
  pairs: 120,
  rangeKph: 50,
  fields: fields.map((field, i) => ({
    byte: 2 * i,
    endian: 'be',
    shift: 0,
    bits: 16,
    kphPerCount: 0.01,
    offset: 0,
    r: 0.999,
    ...field,
  })),
});

test('a key reads back as what it names, and nothing else is taken for one', () => {
  expect(foundKey(foundSpeed(KEY)!)).toBe(KEY);
  expect(speedKey(KEY)).toBe(KEY.slice(0, -6));
  expect(speedKey('mazda/mazda/w1032')).toBe('mazda/mazda/w1032');
  // The first names field 1 twice, so its order is dropped when the key is written again; the
  // second comes back as x0.01. Both then differ from the text given. The last two already fail
  // the patterns, for want of a field.
  const wrong = [KEY.replace('w1032', 'w1123'), KEY.replace('x0.01', 'x0.0100'), `${KEY}+`, 'found/1d0/8/'];
  expect(wrong.map(foundSpeed)).toEqual([null, null, null, null]);
});

test.each<[string, Partial<SpeedField>[], string[]]>([
  ['a common scale', [{ kphPerCount: 0.0101 }], ['b0be16s0x0.01o0']],
  ['a scale of its own', [{ kphPerCount: 0.0123456 }], ['b0be16s0x0.01235o0']],
  ['whole counts', [{ offset: 40.3 }, { offset: 249.8 }], ['b0be16s0x0.01o40', 'b2be16s0x0.01o250']],
])('fitted fields are tidied to %s', (_, fields, keys) => {
  expect(fieldKeys(found(...fields))).toEqual(keys);
});

test('tidied fields stay as they are, and read a standing car as standing', () => {
  const random = new Rng(7);
  for (let i = 0; i < 2000; i++) {
    const kphPerCount = 0.002 * 500 ** random.uniform();
    const fitted = found(...[0, 1, 2, 3].map(() => ({ kphPerCount, offset: 700 * random.uniform() })));
    const tidied = tidy(fitted.fields);
    expect(tidy(tidied)).toEqual(tidied);
  }
  const [speed] = discoveredProfile('unknown', found({ offset: 40.2 })).speed;
  expect(speed.read([0, 40, 0, 0, 0, 0, 0, 0])).toBe(0);
});

test('the profile reads each wheel from its field, and never a negative speed', () => {
  const { wheels, speed } = discoveredProfile('unknown', foundSpeed(KEY)!);
  // 36, 72, 18 and 0 km/h.
  const data = [0x0e, 0x10, 0x1c, 0x20, 0x07, 0x08, 0, 0];
  // Order 1032 takes the front left wheel from field 1: 0x1c20 is 7200 counts, 72 km/h or 20 m/s.
  // Field 0 gives the front right, field 3 the rear left and field 2 the rear right.
  expect(wheels?.map(({ read }) => read(data))).toEqual([20, 10, 0, 5]);
  expect(speed[0].read(data)).toBe(8.75);
  expect(speed[0].read(data.slice(2))).toBeNaN();
  const [below] = discoveredProfile('unknown', found({ offset: 500 })).speed;
  // Moving the last two bytes to the front makes the first count 0, which is 5 km/h below the zero
  // at 500.
  expect(below.read(data.slice(6).concat(data.slice(0, 6)))).toBe(0);
});
