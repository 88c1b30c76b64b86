import { expect, test } from 'vitest';
import { dropPlace, rowPitch } from './stopOrder';

const rows = [0, 64, 128].map(top => ({ top, height: 56 }));

test.each([
  { from: 0, dy: 64, to: 0 },
  { from: 0, dy: 65, to: 1 },
  { from: 0, dy: 1000, to: 2 },
  { from: 2, dy: -63, to: 2 },
  { from: 2, dy: -64, to: 1 },
  { from: 1, dy: -1000, to: 0 },
])('row $from lands at $to when dragged by $dy', ({ from, dy, to }) => {
  expect(dropPlace(rows, 3, from, dy)).toBe(to);
});

test('the last row, which has none below, takes the gap above it along', () => {
  expect([0, 1, 2].map(i => rowPitch(rows, i))).toEqual([64, 64, 64]);
  expect(rowPitch([rows[0]], 0)).toBe(56);
});

test('a row that was never drawn stays', () => {
  expect([rowPitch([], 0), dropPlace([undefined, rows[1]], 2, 0, 500)]).toEqual([null, 0]);
});
