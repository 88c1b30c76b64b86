/** A signal as a DBC file defines it: start bit, size in bits, little-endian, signed, factor, offset. */
export type SignalTuple = [
  startBit: number,
  size: number,
  littleEndian: 0 | 1,
  signed: 0 | 1,
  factor: number,
  offset: number,
];

/** Where a signal lies in a frame. Bit n of a frame is bit n % 8 of byte n / 8, counted from the lowest. */
export interface SignalLayout {
  msb: number;
  lsb: number;
  size: number;
  littleEndian: boolean;
  signed: boolean;
  factor: number;
  offset: number;
  /** Bytes a frame needs to hold the signal. */
  bytes: number;
}

export function signal([start, size, little, signed, factor, offset]: SignalTuple): SignalLayout {
  const littleEndian = little === 1;
  const msb = littleEndian ? start + size - 1 : start;
  const lsb = littleEndian ? start : bigEndianOrder(bigEndianOrder(start) + size - 1);
  const bytes = Math.floor(Math.max(msb, lsb) / 8) + 1;
  return { msb, lsb, size, littleEndian, signed: signed === 1, factor, offset, bytes };
}

/** The physical value, not a number when the frame is too short. */
export function readSignal(
  layout: SignalLayout,
  bytes: ArrayLike<number>,
  length: number = bytes.length,
): number {
  if (length < layout.bytes) return Number.NaN;
  const { msb, lsb, size, littleEndian, signed, factor, offset } = layout;
  const first = msb >> 3;
  const last = lsb >> 3;
  const step = littleEndian ? -1 : 1;
  let raw = 0;
  for (let i = first; ; i += step) {
    const high = i === first ? msb & 7 : 7;
    const low = i === last ? lsb & 7 : 0;
    const bits = high - low + 1;
    raw = raw * 2 ** bits + ((bytes[i] >> low) & (2 ** bits - 1));
    if (i === last) break;
  }
  if (signed && raw >= 2 ** (size - 1)) raw -= 2 ** size;
  return raw * factor + offset;
}

/**
 * Writes the physical value, held within the signal's range, and nothing but the signal's bits. A list that is too
 * short grows.
 */
export function writeSignal(layout: SignalLayout, bytes: number[], value: number): void {
  const { msb, size, littleEndian, signed, factor, offset } = layout;
  const min = signed ? -(2 ** (size - 1)) : 0;
  const max = min + 2 ** size - 1;
  const count = Math.min(max, Math.max(min, Math.round((value - offset) / factor)));
  const raw = count < 0 ? count + 2 ** size : count;
  while (bytes.length < layout.bytes) bytes.push(0);
  for (let i = 0; i < size; i++) {
    const position = littleEndian ? msb - i : bigEndianOrder(bigEndianOrder(msb) + i);
    const mask = 1 << (position & 7);
    const isSet = Math.floor(raw / 2 ** (size - 1 - i)) % 2 === 1;
    bytes[position >> 3] = isSet ? bytes[position >> 3] | mask : bytes[position >> 3] & ~mask;
  }
}

/**
 * Big-endian signals run from bit 7 of a byte down to bit 0 and on to bit 7 of the next. This turns a bit's number
 * into its place in that order, and a place back into the number.
 */
function bigEndianOrder(n: number): number {
  return n ^ 7;
}
