/*
 * Pins the exact strings of the value writers, for usable figures and for values that cannot be
 * written.
 */
import { expect, test } from 'vitest';
import { fmt, fmtBytes, fmtDate, fmtDuration } from './valueTexts';

// The unit is chosen before rounding, so 1,048,575 bytes read 1024.0 KB and not 1.0 MB. The date
// is built from local parts, so its row does not depend on the machine's time zone.
test.each([
  [fmt(0), '0.0'],
  [fmt(2.5, 0), '3'],
  [fmt(-0.125, 2), '-0.13'],
  [fmt(12.3456, 2, 'km'), '12.35 km'],
  [fmtBytes(0), '0 B'],
  [fmtBytes(1023), '1023 B'],
  [fmtBytes(1024), '1.0 KB'],
  [fmtBytes(1_048_575), '1024.0 KB'],
  [fmtBytes(1_048_576), '1.0 MB'],
  [fmtBytes(5 * 1024 ** 4), '5120.00 GB'],
  [fmtDuration(-3), '0:00'],
  [fmtDuration(59.5), '1:00'],
  [fmtDuration(3599), '59:59'],
  [fmtDuration(90_061), '25:01:01'],
  [fmtDate(new Date(2025, 2, 3, 9, 5).getTime()), '2025-03-03 09:05'],
])('writes %s', (written, expected) => {
  expect(written).toBe(expected);
});

test('a missing or unusable value is a dash', () => {
  const unusable = [undefined, null, Number.NaN, Number.POSITIVE_INFINITY];
  const written = [fmt, fmtBytes, fmtDuration, fmtDate].flatMap(write => unusable.map(value => write(value)));
  // Sixteen results and `fmtDate(0)` collapse to one dash; zero is unusable only as a date.
  expect(new Set([...written, fmtDate(0)])).toEqual(new Set(['—']));
});
