import { expect, it } from 'vitest';
import { screensToClose } from './usePickAlong';

it.each([
  ['2', 3, 2],
  ['2', 1, 1],
  ['99', 3, 3],
  ['0', 3, 1],
  ['-4', 3, 1],
  ['two', 3, 1],
  ['Infinity', 3, 3],
  [undefined, 3, 1],
])('back=%s from depth %d closes %d', (wanted, depth, closed) => {
  expect(screensToClose(wanted, depth)).toBe(closed);
});
