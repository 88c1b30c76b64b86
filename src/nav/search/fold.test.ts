import { describe, expect, it } from 'vitest';
import { fold, foldHouse } from './fold';

describe('fold', () => {
  it.each([
    ['Київ', 'kyiv'],
    ['вулиця Щорса', 'vulytsia shchorsa'],
    ['Яремче', 'iaremche'],
    ['Yaremche', 'iaremche'],
    ["п'ятий пʼятий п’ятий п`ятий", 'piatyi piatyi piatyi piatyi'],
    ['Café Їжак', 'cafe izhak'],
    ['Żółkiew', 'zolkiew'],
    ['Чайковського и\u0306 і\u0308'.normalize('NFD'), 'chaikovskoho i i'],
    ['22/1-А, корп. 3', '22 1 a korp 3'],
    ['«—»', ''],
  ])('%s gives %s', (text, words) => {
    expect(fold(text).join(' ')).toBe(words);
  });

  it('keeps the slash of a house number', () => {
    expect(['12-А', '22/1', '7 б'].map(foldHouse)).toEqual(['12a', '22/1', '7b']);
  });
});
