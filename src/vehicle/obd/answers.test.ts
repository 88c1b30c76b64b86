/*
 * Feeds adapter lines as plain text into the parsers and compares the answers, PIDs or VIN they
 * read. The same speed or VIN comes back in several line formats, so one expected value covers
 * each table. Nothing is shared but the constant VIN and a helper that turns text into hex digits.
 */
import { expect, test } from 'vitest';
import { parseMode01, parseVin, respondingEcus } from './answers';
import { decodeSupportedPids, PID_SPEED } from './pids';

test.each([
  ['headers off', '41 0D 32', null],
  ['11-bit CAN', '7E8 03 41 0D 32', 0x7e8],
  ['29-bit CAN, no blanks', '18DAF11003410D32', 0x18daf110],
  ['K-line with checksum', '83 f1 7a 41 0d 32 6e', 0x7a],
])('reads a speed answer: %s', (_, line, ecu) => {
  expect(parseMode01([line], PID_SPEED, 1)).toEqual([{ ecu, bytes: [0x32] }]);
});

test('skips lines that hold no answer', () => {
  const trouble = ['41 0D', '0: 41 0D 32', 'STOPPED'];
  // Closed up, this begins with 410D like a speed answer, but its 19 digits are no whole number of
  // bytes.
  const busMessage = '410 D5 FF 00 00 00 00 00 00';
  const lines = [...trouble, busMessage, '41 0C 0C 80', '7E9 03 41 0D 00', '7E8 03 41 0D 00'];
  const answers = parseMode01(lines, PID_SPEED, 1);
  expect(answers.map(({ ecu }) => ecu)).toEqual([0x7e9, 0x7e8]);
  expect(respondingEcus([...answers, ...answers])).toEqual([0x7e9, 0x7e8]);
});

// The highest bit stands for the lowest PID: 0xBE is 1011 1110 and marks 01 and 03 to 07.
test('reads the bitmap of supported PIDs', () => {
  expect(decodeSupportedPids(0, [0xbe, 0x1f, 0xa8, 0x13]).join(' ')).toBe(
    '01 03 04 05 06 07 0C 0D 0E 0F 10 11 13 15 1C 1F 20',
  );
});

const VIN = 'WVWZZZ1KZ6W000001';
const hexOf = (text: string) => Buffer.from(text).toString('hex').toUpperCase();

test.each([
  [
    'numbered lines',
    [
      '014',
      `0: 490201${hexOf(VIN.slice(0, 3))}`,
      `1: ${hexOf(VIN.slice(3, 10))}`,
      `2: ${hexOf(VIN.slice(10))}`,
    ],
  ],
  [
    'CAN frames',
    [
      `7E81014490201${hexOf(VIN.slice(0, 3))}`,
      `7E821${hexOf(VIN.slice(3, 10))}`,
      `7E822${hexOf(VIN.slice(10))}`,
    ],
  ],
  [
    'plain lines with filling',
    [0, 1, 2, 3, 4].map(n => `49 02 0${n + 1} ${hexOf(`\0\0\0${VIN}`.slice(4 * n, 4 * n + 4))}`),
  ],
  [
    'plain lines with headers and checksums',
    [0, 1, 2, 3, 4].map(n => `87 F1 7A 49 02 0${n + 1} ${hexOf(`\0\0\0${VIN}`.slice(4 * n, 4 * n + 4))} 4F`),
  ],
  [
    'two ECUs at once',
    [0, 3, 10].flatMap((at, i) => {
      // Each line comes twice, so the repeated number must open a second message.
      const part = (i === 0 ? '490201' : '') + hexOf(VIN.slice(at, [3, 10, 17][i]));
      return [`${i}: ${part}`, `${i}: ${part}`];
    }),
  ],
])('reads a VIN from %s', (_, lines) => {
  expect(parseVin(lines)).toBe(VIN);
  // Two lines hold at most ten of the 17 characters.
  expect(parseVin(lines.slice(0, 2))).toBeNull();
});
