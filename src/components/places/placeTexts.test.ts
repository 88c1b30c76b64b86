/*
 * Checks how places, opening hours and detours read in English. Hours are pairs of opening and
 * closing minutes, counted from Monday 0:00.
 */
import { expect, test } from 'vitest';
import { en } from '../../i18n/strings';
import { PlaceFlag } from '../../nav/search/searchFormat';
import { detourText, hoursText, placeDetail, placeName } from './placeTexts';

const t = (key: keyof typeof en) => en[key];
const HOUR = 60;
const DAY = 24 * HOUR;
/** 2026-03-14 is a Saturday. */
const at = (day: number, hour: number, minute = 0) => new Date(2026, 2, day, hour, minute);
const SATURDAY = 14;

test('a place is told by its name, side, fuels and hours, as far as they are known', () => {
  const fuel = { category: 'fuel' as const, name: null, hours: null };
  const { diesel, octane95, lpg, open24h } = PlaceFlag;
  expect(placeName(fuel, t)).toBe('Fuel');
  expect(placeDetail({ ...fuel, flags: lpg | octane95 | diesel | open24h }, 'left', t, 0)).toBe(
    'left · diesel, 95, LPG · 24/7',
  );
  // A café shows no fuels even with the flag set, and a time of 0 leaves its hours out.
  expect(placeDetail({ category: 'cafe', flags: diesel, hours: [0, DAY] }, null, t, 0)).toBe('');
});

// The pair of 9:00 and 18:00 is for Monday alone. From Saturday 20:00 that is 37 hours away, so
// the day is named; from Sunday 20:00 it is 13. The last two rows sit on the limit: 1440 minutes
// ahead names the day, 1439 does not.
test.each<[string, number[], Date, string]>([
  ['never open', [], at(SATURDAY, 12), 'closed'],
  ['always open', [0, 7 * DAY], at(SATURDAY, 12), '24/7'],
  ['over the weekend', [9 * HOUR, 18 * HOUR], at(SATURDAY, 20), 'closed till Mon 9:00'],
  ['on Sunday evening', [9 * HOUR, 18 * HOUR], at(SATURDAY + 1, 20), 'closed till 9:00'],
  ['a day ahead', [0, 6 * DAY + 12 * HOUR], at(SATURDAY, 12), 'open till Sun 12:00'],
  ['a minute less', [0, 6 * DAY + 12 * HOUR], at(SATURDAY, 12, 1), 'open till 12:00'],
])('opening hours: %s', (_, hours, date, expected) => {
  expect(hoursText(hours, date, t)).toBe(expected);
});

// Half minutes round up.
test('what a stop costs', () => {
  const texts = [undefined, null, 29, 30, 150].map(seconds => detourText(seconds, t));
  expect(texts).toEqual(['…', '—', 'on the way', '+1 min', '+3 min']);
});
