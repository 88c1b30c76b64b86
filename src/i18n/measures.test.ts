/*
 * Pins down the rounding and wording of directions, distances, durations and file sizes, mostly at
 * the values where the result tips over. Most tables pair one input with its English and Ukrainian
 * text, so the decimal mark and the units are checked together. Several rows record that the unit
 * is chosen before rounding, which is why "1000 m" and "1000 MB" are expected results.
 */
import { expect, test } from 'vitest';
import {
  carDistance,
  cardinal,
  formatArrival,
  formatDistance,
  formatDurationS,
  formatEta,
  formatManeuverDistance,
  formatMb,
  toDegrees,
} from './measures';
import { en } from './strings';

// The second remainder is what brings negative angles into range: -90 % 360 stays -90 in
// JavaScript, and adding 360 gives 270. Five half turns are 900 degrees, which leave 180.
test('compass degrees stay within one turn', () => {
  expect([0, -Math.PI / 2, 2 * Math.PI, 5 * Math.PI].map(toDegrees)).toEqual([0, 270, 0, 180]);
});

// Each point covers 45 degrees centred on itself, and a border belongs to the next point
// clockwise: 22.5 / 45 is 0.5, which rounds up to NE. At 337.5 the quotient 7.5 rounds to 8, and
// the remainder by 8 brings it back to north.
test.each([
  [22.4, 'N', 'Пн'],
  [22.5, 'NE', 'ПнСх'],
  [180, 'S', 'Пд'],
  [337.4, 'NW', 'ПнЗх'],
  [337.5, 'N', 'Пн'],
])('%d° is %s', (degrees, en, uk) => {
  expect([cardinal(degrees, 'en'), cardinal(degrees, 'uk')]).toEqual([en, uk]);
});

// The branch looks at the unrounded metres. So 999.5 is still below 1000 and becomes "1000 m",
// while 99,960 still gets one decimal and becomes "100.0 km". From 100,000 on the decimal is
// dropped.
test.each([
  [999.4, '999 m', '999 м'],
  [999.5, '1000 m', '1000 м'],
  [1000, '1.0 km', '1,0 км'],
  [1250, '1.3 km', '1,3 км'],
  [99_960, '100.0 km', '100,0 км'],
  [100_000, '100 km', '100 км'],
  [150_500, '151 km', '151 км'],
])('%d m is written %s, with a no-break space', (metres, en, uk) => {
  // The table is typed with ordinary spaces to stay readable; the one space in each expected text
  // is swapped for U+00A0 before comparing.
  const written = [formatDistance(metres, 'en'), formatDistance(metres, 'uk')];
  expect(written).toEqual([en, uk].map(text => text.replace(' ', '\u00a0')));
});

// At 60 km/h a kilometre takes a minute, so metres / 1000 are rounded straight to minutes: 1499
// gives 1 and 1500 gives 2. 59,500 m round to 60 minutes, which must carry over into "1 h 0 min".
// Zero is raised to one minute.
test.each([
  [0, '1 min', '1 хв'],
  [1499, '1 min', '1 хв'],
  [1500, '2 min', '2 хв'],
  [59_500, '1 h 0 min', '1 год 0 хв'],
  [125_000, '2 h 5 min', '2 год 5 хв'],
])('%d m at 60 km/h take %s', (metres, en, uk) => {
  expect([formatEta(metres, 'en'), formatEta(metres, 'uk')]).toEqual([en, uk]);
});

// Units are decimal, and the thresholds apply to the exact byte count: one byte short of 100 MB
// still shows a decimal, and one byte short of a gigabyte reads "1000 MB".
test.each([
  [0, '0.0 MB'],
  [99_999_999, '100.0 MB'],
  [100_000_000, '100 MB'],
  [999_999_999, '1000 MB'],
  [1_234_567_890, '1.23 GB'],
])('%d bytes are %s', (bytes, text) => {
  expect(formatMb(bytes)).toBe(text);
});

// Steps are 10 m below 300 m, 50 m up to a kilometre, then 100 m, then whole kilometres from 100
// km. So 294 goes to 290, and 325 is 6.5 steps of 50, rounded up to 350. A negative distance
// counts as zero. 'km1' asks for one decimal, which keeps "100.0 km" apart from "100 km".
test.each([
  [-5, 0, 'm', '0 m', '0 м'],
  [294, 290, 'm', '290 m', '290 м'],
  [295, 300, 'm', '300 m', '300 м'],
  [325, 350, 'm', '350 m', '350 м'],
  [975, 1000, 'm', '1000 m', '1000 м'],
  [1250, 1.3, 'km1', '1.3 km', '1,3 км'],
  [99_999, 100, 'km1', '100.0 km', '100,0 км'],
  [100_000, 100, 'km', '100 km', '100 км'],
])('on the way to a maneuver %d m are %d %s, or "%s"', (metres, shown, unit, english, ukrainian) => {
  // The number and unit for the car and the phrase for the phone come from the same rounding, so
  // the two can't disagree. The phrase has an ordinary space, unlike `formatDistance`, hence no
  // swap here.
  expect(carDistance(metres)).toEqual({ shown, unit });
  const written = [formatManeuverDistance(metres, 'en'), formatManeuverDistance(metres, 'uk')];
  expect(written).toEqual([english, ukrainian]);
});

// 3570 s are 59.5 minutes, rounded to 60 before the split into hours. Ten minutes after 23:57:59
// is 0:07:59 the next day: seconds are cut off, not rounded, the hour has no leading zero, and the
// date isn't mentioned. The start is built in local time, as the clock is read, so the time zone
// of the machine doesn't matter.
test('a drive takes a minute at least, and may end tomorrow', () => {
  const durations = [0, 3570, 5400].map(seconds => formatDurationS(seconds, key => en[key]));
  expect(durations).toEqual(['1 min', '1 h 0 min', '1 h 30 min']);
  expect(formatArrival(600, new Date(2024, 5, 1, 23, 57, 59).getTime())).toBe('0:07');
});
