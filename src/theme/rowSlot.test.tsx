/*
 * Checks how a section's children become rows with a place, and how that place shapes the overlay
 * of a pressed row. Slots made by the first function are passed on to the second, so the two are
 * also tested together.
 */
import { expect, test } from 'vitest';
import { rowOverlay, sectionRows } from './rowSlot';

const section = { radius: 24, padding: 16 };

test('only rows that are drawn count for the first and the last place', () => {
  const rows = sectionRows(
    [null, <i key="a" />, false, 'text', <b key="b" />, <u key="c" />, undefined],
    section,
  );
  // The leading null and the trailing undefined take no place, so the ends fall to `i` and `u`.
  expect(rows.map(({ row, slot }) => [row.type, slot.first, slot.last])).toEqual([
    ['i', true, false],
    ['b', false, false],
    ['u', false, true],
  ]);
  expect(sectionRows([false, <i key="a" />], section)[0].slot).toEqual({
    first: true,
    last: true,
    ...section,
  });
});

test('the pressed look of a row takes the shape of its place', () => {
  const [top, bottom] = sectionRows([<i key="a" />, <i key="b" />], section).map(({ slot }) =>
    rowOverlay({}, slot),
  );
  // The section's padding of 16 turns into negative sides, and only the outer corners are rounded.
  expect(top).toMatchObject({ left: -16, right: -16, borderTopLeftRadius: 24, borderBottomLeftRadius: 0 });
  expect(bottom).toMatchObject({
    left: -16,
    right: -16,
    borderTopRightRadius: 0,
    borderBottomRightRadius: 24,
  });
  expect(rowOverlay({}, null)).toEqual({ left: -8, right: -8, borderRadius: 12 });
});

test('a row with a shape of its own keeps it, in a section too', () => {
  const slot = { first: true, last: true, ...section };
  // A corner radius or background of its own outweighs the slot, so the sides stay at 0.
  expect(rowOverlay({ borderTopLeftRadius: 6 }, slot)).toEqual({ left: 0, right: 0, borderTopLeftRadius: 6 });
  expect(rowOverlay({ backgroundColor: 'red' }, slot)).toEqual({ left: 0, right: 0 });
});
