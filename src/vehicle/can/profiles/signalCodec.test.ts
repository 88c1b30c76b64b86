/*
 * Holds the codec against a second, slower decoder that works on strings of binary digits, for
 * each signal in the database, and then pins down how `writeSignal` treats values that don't fit.
 */
import { expect, test } from 'vitest';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import { readSignal, type SignalTuple, signal, writeSignal } from './signalCodec';
import { SIGNALS } from './signalDatabase';

/** Reads by hand: every byte as eight digits, written in the order in which the signal runs. */
function readSlowly([start, size, little, signed, factor, offset]: SignalTuple, bytes: number[]): number {
  const digits = bytes.map(byte => byte.toString(2).padStart(8, '0'));
  const bits = little ? digits.reverse().join('') : digits.join('');
  // Little-endian signals start at their lowest bit, counted from the end of the reversed string;
  // the others start at their highest bit. Start 7 and size 16 give position 0: 0x3e80 is 16000,
  // times 0.01 minus 100 is 60.
  const first = little ? bits.length - start - size : 8 * (start >> 3) + 7 - (start & 7);
  const text = bits.slice(first, first + size);
  const raw = Number.parseInt(text, 2) - (signed && text[0] === '1' ? 2 ** size : 0);
  return raw * factor + offset;
}

test('every signal of the database reads as by hand, and a value written back changes nothing', () => {
  const random = new Rng(7);
  for (const { msgs } of Object.values(SIGNALS.dbcs)) {
    for (const { size, sigs } of Object.values(msgs)) {
      const bytes = Array.from({ length: size }, () => random.index(256));
      for (const tuple of Object.values(sigs)) {
        const layout = signal(tuple);
        const value = readSignal(layout, bytes);
        expect(value).toBe(readSlowly(tuple, bytes));
        // Comparing the whole copy also shows that bits of neighbouring signals stay untouched.
        const copy = [...bytes];
        writeSignal(layout, copy, value);
        expect(copy).toEqual(bytes);
        // One byte fewer than `layout.bytes` must give NaN, not a partial value.
        expect(readSignal(layout, bytes, layout.bytes - 1)).toBeNaN();
      }
    }
  }
});

// Values out of range stop at the nearest limit: 900 becomes 127 in a signed byte. NaN is written
// as 0.
test.each<[string, SignalTuple, number, number[]]>([
  ['60 km/h as a Mazda sends it', [7, 16, 0, 0, 0.01, -100], 60, [0x3e, 0x80]],
  ['low byte first', [0, 16, 1, 0, 1, 0], 0x1234, [0x34, 0x12]],
  ['a negative value', [0, 8, 1, 1, 1, 0], -1, [0xff]],
  ['above the range', [0, 8, 1, 1, 1, 0], 900, [0x7f]],
  ['below the range', [7, 12, 0, 0, 1, 0], -5, [0, 0]],
  ['a half, upwards', [0, 8, 1, 1, 1, 0], -2.5, [0xfe]],
  ['no number', [0, 8, 1, 0, 1, 0], Number.NaN, [0]],
])('writes %s', (_, tuple, value, expected) => {
  // Starts empty, so `writeSignal` has to supply the bytes itself.
  const bytes: number[] = [];
  writeSignal(signal(tuple), bytes, value);
  expect(bytes).toEqual(expected);
});
