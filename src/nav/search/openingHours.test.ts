/*
 * Pins how openAt reads a flat list of opening and closing minutes, counted from Monday 0:00 up to
 * 10080, and that weekMinute counts alike. The closing minute is already closed, and the next
 * change may lie in the following week.
 */
import { expect, it } from 'vitest';
import { openAt, weekMinute } from './openingHours';

const at = (day: number, hour: number) => (day * 24 + hour) * 60;
const [MON, TUE, SUN] = [0, 1, 6];

it.each([
  ['before opening', [480, 1200], at(MON, 7), false, 480],
  ['while open', [480, 1200], at(MON, 10), true, 1200],
  ['at closing time', [480, 1200], 1200, false, 480],
  ['after the last day of the week', [480, 1200], at(TUE, 10), false, 480],
  ['around the clock', [0, 10080], at(TUE, 10), true, null],
  ['never open', [], at(TUE, 10), false, null],
  ['over midnight on Sunday', [0, 360, at(SUN, 22), 10080], at(SUN, 23), true, 360],
  ['until midnight on Sunday', [480, 1200, at(SUN, 22), 10080], at(SUN, 23), true, 10080],
])('%s', (_, hours, minute, open, until) => {
  expect(openAt(hours, minute)).toEqual({ open, until });
});

it('counts the week from Monday', () => {
  // Months count from 0, so 4 is May; the last minute of Sunday is 6 * 1440 + 1439 = 10079.
  expect(weekMinute(new Date(2025, 4, 12, 0, 0))).toBe(0);
  expect(weekMinute(new Date(2025, 4, 18, 23, 59))).toBe(10079);
});
