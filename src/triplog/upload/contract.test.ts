import { expect, test } from 'vitest';
import {
  formatCode,
  generateCode,
  normalizeCode,
  partCount,
  partSize,
  TESTER_NAME_RE,
  TRIP_FILE_RE,
} from './contract';

test.each([
  ['dufer-mokav-tinez', 'dufermokavtinez'],
  ['DUFER mokav_tinez.', 'dufermokavtinez'],
  ['dufermokavtinez', 'dufermokavtinez'],
  ['lufer-mokav-tinez', null], // l looks like 1
  ['dfuer-mokav-tinez', null],
  ['dufer-mokav-tine', null],
  ['dufer-mokav-tinezz', null],
  ['', null],
])('the code "%s"', (text, code) => {
  expect(normalizeCode(text)).toBe(code);
});

test('new codes are valid, and every letter is as likely', () => {
  const random = (count: number) => crypto.getRandomValues(new Uint8Array(count));
  const codes = Array.from({ length: 100 }, () => generateCode(random));
  expect(codes.map(code => normalizeCode(formatCode(code)))).toEqual(codes);
  // The byte 255 would favour the first letters, so it is passed over.
  const bytes = [255, 254, 255, 0, ...new Array(26).fill(254)];
  expect(formatCode(generateCode(() => Uint8Array.from(bytes)))).toBe('zazuz-zuzuz-zuzuz');
});

test.each([
  [0, [0]],
  [50_000_000, [50_000_000]],
  [95_000_001, [50_000_000, 45_000_001]],
  [100_000_000, [50_000_000, 50_000_000]],
  [123_456_789, [50_000_000, 50_000_000, 23_456_789]],
])('%i bytes in parts', (size, parts) => {
  expect(partCount(size)).toBe(parts.length);
  expect(parts.map((_, i) => partSize(size, i + 1))).toEqual(parts);
  expect([0, 1.5, parts.length + 1].map(part => partSize(size, part))).toEqual([0, 0, 0]);
});

test('the server takes only names that the recorder gives', () => {
  const accepted = ['20250314-071502_k7m2qp.ulg', '20250314-071502_k7m2qp_manual.ulg'];
  const others = ['../20250314-071502_k7m2qp.ulg', '20250314-071502_k7m2qp.ulg\n', 'drive.ulg'];
  expect([...accepted, ...others].filter(name => TRIP_FILE_RE.test(name))).toEqual(accepted);
  expect(
    ['anna-2', 'a'.repeat(32), '-a', 'Anna', 'a'.repeat(33)].filter(name => TESTER_NAME_RE.test(name)),
  ).toEqual(['anna-2', 'a'.repeat(32)]);
});
