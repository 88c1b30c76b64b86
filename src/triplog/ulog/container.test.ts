/*
 * Checks the bytes that `ULogEncoder` produces: literal bytes for the file header and the info
 * messages, values read back through `readLog` for records and log lines. `encoderOf` hands out an
 * encoder with one format declared and subscribed, so records can follow at once. Refused calls
 * are checked for their error, and once a format is subscribed also for leaving the pending length
 * as it was.
 */
import { expect, test } from 'vitest';
import { messagesIn, readLog } from '../testing/readLog';
import { type FieldValue, type Format, LOG_LEVEL, ULogEncoder } from './container';

/**
 * One field for each way of coding a number, then two arrays, 13 fields with the timestamp. The
 * value lists below follow this order.
 */
const TYPES: Format = {
  name: 'types',
  fields: [
    { type: 'uint64_t', name: 'timestamp' },
    { type: 'int8_t', name: 'i8' },
    { type: 'uint8_t', name: 'u8' },
    { type: 'int16_t', name: 'i16' },
    { type: 'uint16_t', name: 'u16' },
    { type: 'int32_t', name: 'i32' },
    { type: 'uint32_t', name: 'u32' },
    { type: 'int64_t', name: 'i64' },
    { type: 'uint64_t', name: 'u64' },
    { type: 'float', name: 'f32' },
    { type: 'double', name: 'f64' },
    { type: 'uint8_t', name: 'list', count: 4 },
    { type: 'char', name: 'text', count: 4 },
  ],
};

/**
 * The order matters: the first subscription ends the definitions, and a format after it is
 * refused.
 */
function encoderOf(format: Format): ULogEncoder {
  const encoder = new ULogEncoder(0);
  encoder.format(format);
  encoder.subscribe(format.name);
  return encoder;
}

test('begins with the header and no flags', () => {
  const bytes = new ULogEncoder(0x0102030405).take();
  // Little-endian throughout: 7 bytes of magic, the version 01, the start time as
  // 0504030201000000, then size 2800 (40) and type 42 of the flag message.
  expect(Buffer.from(bytes.subarray(0, 19)).toString('hex')).toBe(
    '554c6f670112350105040302010000002800' + '42',
  );
  expect(bytes.subarray(19)).toEqual(new Uint8Array(40));
});

/**
 * Needs more than 32 bits, so both halves of the 64-bit fields are put to the test.
 */
const wide = 2 ** 40 + 5;
const all = (value: FieldValue) => new Array(10).fill(value);
// Integers wrap to the width of their field: 300.9 loses its fraction and leaves 300 - 256 = 44 in
// a byte, and -1 reads as 65535 from `u16`. NaN and Infinity become 0 in integers but survive in
// floats.
test.each<[string, FieldValue[], FieldValue, string, number[]]>([
  [
    'in range',
    [-5, 5, -500, 500, -7e4, 7e4, -wide, wide, 0.5, 0.1],
    [1, 2, 3, 4],
    'abcd',
    [-5, 5, -500, 500, -7e4, 7e4, -wide, wide, 0.5, 0.1],
  ],
  ['-1', all(-1), [1, 2], 'ab', [-1, 255, -1, 65535, -1, 2 ** 32 - 1, -1, 0, -1, -1]],
  [
    'a fraction',
    all(300.9),
    [9, 8, 7, 6, 5],
    'abcdef',
    [44, 44, 300, 300, 300, 300, 300, 300, Math.fround(300.9), 300.9],
  ],
  ['no number', all(Number.NaN), [], '', [0, 0, 0, 0, 0, 0, 0, 0, Number.NaN, Number.NaN]],
  ['endless', all(Infinity), [], 'є', [0, 0, 0, 0, 0, 0, 0, 0, Infinity, Infinity]],
  ['true', all(true), [], '', all(1) as number[]],
])('codes %s by the field', async (_, numbers, list, text, read) => {
  const encoder = encoderOf(TYPES);
  encoder.data('types', [7, ...numbers, list, text]);
  const [row] = (await readLog(encoder.take())).rows('types');
  const { timestamp, list: readList, text: readText, ...rest } = row;
  expect(timestamp).toBe(7);
  expect(Object.values(rest)).toEqual(read);
  // A short list is filled up with zeros, a long one cut to four.
  expect(readList).toEqual([0, 1, 2, 3].map(i => (list as number[])[i] ?? 0));
  // The text is cut or zero-filled by UTF-8 bytes: 'є' takes two of the four.
  const stored = Buffer.alloc(4);
  stored.write(text);
  expect(readText).toBe(stored.toString());
});

test('tells of the drive in information, log lines and gaps', async () => {
  const encoder = encoderOf(TYPES);
  // The limit counts characters, not bytes: 4000 of these take 8000 bytes and still pass uncut.
  encoder.tagged(LOG_LEVEL.warning, 5, 9, 'ї'.repeat(4000));
  encoder.tagged(LOG_LEVEL.info, 5, 10, 'x'.repeat(4001));
  for (const ms of [70_000.4, -5, 1.5]) encoder.dropout(ms);
  const bytes = encoder.take();
  const { lines } = await readLog(bytes);
  expect(lines).toEqual([`warning 5: ${'ї'.repeat(4000)}`, `info 5: ${'x'.repeat(4000)}…`]);
  const gaps = messagesIn(bytes).filter(({ type }) => type === 'O');
  // 70,000.4 stops at the 16-bit maximum, -5 rises to 0 and 1.5 rounds to 2.
  expect(gaps.map(({ payload }) => payload[0] + 256 * payload[1])).toEqual([65_535, 0, 2]);

  const first = new ULogEncoder(0);
  first.infoString('city', 'Київ');
  first.infoString('empty', '');
  first.infoUint32('count', -1);
  const keys = messagesIn(first.take()).map(({ payload }) => Buffer.from(payload).toString('latin1'));
  // The slice drops the flag message. Each key follows its own length: 'char[8] city' has 12
  // bytes, 0x0c, and the 8 counts the UTF-8 bytes of four letters.
  expect(keys.slice(1)).toEqual([
    `\x0cchar[8] city${Buffer.from('Київ').toString('latin1')}`,
    '\x0dchar[0] empty',
    '\x0euint32_t count\xff\xff\xff\xff',
  ]);
});

test.each<[string, (encoder: ULogEncoder) => void, string]>([
  ['a late format', e => e.format(TYPES), 'ULog definitions must precede data'],
  ['an unknown format', e => e.subscribe('other'), 'unknown format other'],
  ['data without a subscription', e => e.data('other', []), 'not subscribed: other'],
  ['a missing value', e => e.data('types', [1]), 'types: expected 13 values'],
  [
    'a long key',
    e => e.infoString('k'.repeat(248), ''),
    `ulog: info key is 256 bytes, over 255: char[0] ${'k'.repeat(248)}`,
  ],
  ['a long message', e => e.infoString('text', 'x'.repeat(65_530)), 'ULog message too large'],
])('refuses %s and leaves the file whole', (_, write, message) => {
  const encoder = encoderOf(TYPES);
  encoder.subscribe('types');
  const before = encoder.pendingBytes;
  // The long message fails only after its payload is written, so this case needs the encoder to
  // roll back.
  expect(() => write(encoder)).toThrow(message);
  expect(encoder.pendingBytes).toBe(before);
});

test('refuses a format without a time', () => {
  const format: Format = { name: 'bad', fields: [{ type: 'uint32_t', name: 'timestamp' }] };
  expect(() => new ULogEncoder(0).format(format)).toThrow(
    'format bad: first field must be uint64_t timestamp',
  );
});
