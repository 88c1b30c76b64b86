/*
 * Checks that CSS colours become six-digit hex without their alpha, and that unreadable text gives
 * null, or an error where a palette colour is needed.
 */
import { expect, test } from 'vitest';
import { cssToHex, hexRgb } from './mapColors';

// Channels are split at commas only, so the form with spaces is null.
test.each([
  ['hsla(35,8%,85%,0.9)', '#DCD9D6'],
  ['hsl(30,8%,27%)', '#4A453F'],
  ['hsl(-30,100%,50%)', '#FF0080'],
  [' rgba(158, 189, 255, 0.5) ', '#9EBDFF'],
  ['#fea8', '#FFEEAA'],
  ['transparent', null],
  ['rgb(1,2)', null],
  ['rgb(158 189 255)', null],
])('%s as hex', (text, hex) => {
  expect(cssToHex(text)).toBe(hex);
});

test('a colour of the app that is none is named', () => {
  expect(() => hexRgb('dusk')).toThrow('Bad palette color: dusk');
});
