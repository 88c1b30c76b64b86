import { isListOf, isNumber, isRecordOf, isText } from '../../../platform/records';
import type { CanProfile, FourWheels, WheelReader } from './carProfile';

/** A field of up to 16 bits within two neighbouring bytes of a frame. */
export interface FieldLayout {
  byte: number;
  /** "be": the first byte is the high one. */
  endian: 'be' | 'le';
  /** Low bits of the two bytes that do not belong to the field. */
  shift: number;
  bits: number;
}

/** A field whose count rises with the car's speed. */
export interface SpeedField extends FieldLayout {
  kphPerCount: number;
  /** The count of a standing car. */
  offset: number;
  /** Correlation with the OBD speed. */
  r: number;
}

/** A message of a car outside the makes table that carries its speed. */
export interface FoundSpeed {
  id: number;
  len: number;
  /** By byte, as fitted: every use tidies them first. */
  fields: SpeedField[];
  /** OBD samples that it was found with, and their range. */
  pairs: number;
  rangeKph: number;
  /** The fields of the front left, front right, rear left and rear right wheel, once known. */
  order?: number[];
}

export const isFoundSpeed = isRecordOf({
  id: isNumber,
  len: isNumber,
  fields: isListOf(
    isRecordOf({ byte: isNumber, endian: isText, shift: isNumber, bits: isNumber, kphPerCount: isNumber }),
  ),
  order: order => order === undefined || isListOf(isNumber)(order),
});

/** km/h per count as carmakers choose them. A fitted scale is taken for the first one that it is near to. */
const COMMON_SCALES = [
  0.01, 0.02, 0.025, 0.03125, 0.04, 0.05, 0.0625, 0.1, 0.125, 0.25, 0.5, 1,
  // 0.01 mph, 0.0375 mph and 0.01 m/s.
  0.016093, 0.06035, 0.036,
];
const SCALE_TOLERANCE = 0.02;

export function readField({ byte, endian, shift, bits }: FieldLayout, data: ArrayLike<number>): number {
  const first = data[byte];
  const second = data[byte + 1];
  const word = endian === 'be' ? first * 256 + second : second * 256 + first;
  return (word >> shift) & (2 ** bits - 1);
}

/**
 * The fields of one message with one scale, and with zeros in whole counts: so two drives give the same result. Tidied
 * fields stay as they are.
 */
export function tidy(fields: SpeedField[]): SpeedField[] {
  const scales = fields.map(({ kphPerCount }) => kphPerCount).sort((a, b) => a - b);
  const scale = commonScale(scales[scales.length >> 1]);
  return fields.map(field => ({ ...field, kphPerCount: scale, offset: Math.round(field.offset) }));
}

/** Without a common scale, four significant digits: as a quotient of whole numbers, so that its text reads back. */
function commonScale(fitted: number): number {
  const unit = 10 ** (4 - Math.ceil(Math.log10(fitted)));
  const rounded = Math.round(fitted * unit) / unit;
  return COMMON_SCALES.find(scale => Math.abs(rounded / scale - 1) <= SCALE_TOLERANCE) ?? rounded;
}

/** "b0be16s0x0.01o0": byte 0, big-endian, 16 bits, shift 0, 0.01 km/h per count, standing at count 0. */
export function fieldKey({ byte, endian, bits, shift, kphPerCount, offset }: SpeedField): string {
  return `b${byte}${endian}${bits}s${shift}x${kphPerCount}o${offset}`;
}

/** The tidied fields' keys. */
export function fieldKeys({ fields }: FoundSpeed): string[] {
  return tidy(fields).map(fieldKey);
}

/** The text that names a found message, and the key of its profile. */
export function foundKey(found: FoundSpeed): string {
  const order = wheelOrder(found);
  const wheels = order ? `/w${order.join('')}` : '';
  return `${FOUND_PREFIX}${found.id.toString(16)}/${found.len}/${fieldKeys(found).join('+')}${wheels}`;
}

const FOUND_PREFIX = 'found/';

export function isFoundKey(key: string): boolean {
  return key.startsWith(FOUND_PREFIX);
}

/** The key without the wheel order, which does not change the speed. */
export function speedKey(key: string): string {
  return isFoundKey(key) ? key.replace(/\/w[0-3]{4}$/, '') : key;
}

const FOUND_KEY = /^found\/([0-9a-f]+)\/(\d+)\/([^/]+)(?:\/w([0-3]{4}))?$/;
const FIELD_KEY = /^b(\d+)(be|le)(\d+)s(\d+)x([\d.e-]+)o(-?\d+)$/;

/** What a key names; null for any text that `foundKey` would not have written. */
export function foundSpeed(key: string): FoundSpeed | null {
  const parts = FOUND_KEY.exec(key);
  if (!parts) return null;
  const [, id, len, keys, order] = parts;
  const fields: SpeedField[] = [];
  for (const text of keys.split('+')) {
    const field = FIELD_KEY.exec(text);
    if (!field) return null;
    const [byte, bits, shift, kphPerCount, offset] = [1, 3, 4, 5, 6].map(i => Number(field[i]));
    fields.push({ byte, endian: field[2] as 'be' | 'le', bits, shift, kphPerCount, offset, r: 1 });
  }
  const found: FoundSpeed = { id: Number.parseInt(id, 16), len: Number(len), fields, pairs: 0, rangeKph: 0 };
  if (order) found.order = [...order].map(Number);
  return foundKey(found) === key ? found : null;
}

/** The order, if it names each of four fields once. */
export function wheelOrder({ fields, order }: FoundSpeed): FourWheels<number> | null {
  if (!order || fields.length !== 4 || order.length !== 4) return null;
  return [0, 1, 2, 3].every(field => order.includes(field)) ? (order as FourWheels<number>) : null;
}

/** Reads the speed of every field in m/s; null for a frame of another length. */
export function fieldSpeeds(
  found: FoundSpeed,
): (data: ArrayLike<number>, length?: number) => number[] | null {
  const fields = tidy(found.fields);
  return (data, length = data.length) =>
    length === found.len ? fields.map(field => toMps(fieldKph(field, data))) : null;
}

/** How to read a car by the message that was found. */
export function discoveredProfile(make: string, found: FoundSpeed): CanProfile {
  const { id, len } = found;
  const fields = tidy(found.fields);
  const reader = (kph: (data: ArrayLike<number>) => number): WheelReader => ({
    id,
    read: (data, length = data.length) => (length === len ? toMps(kph(data)) : Number.NaN),
  });
  const meanKph = (data: ArrayLike<number>) =>
    fields.reduce((sum, field) => sum + fieldKph(field, data), 0) / fields.length;
  const wheels = wheelOrder(found)?.map(i => reader(data => fieldKph(fields[i], data)));
  const key = foundKey(found);
  return {
    key,
    make,
    mapping: 'found',
    dbc: key,
    dbcOnly: true,
    wheels: wheels as FourWheels<WheelReader> | undefined,
    speed: [reader(meanKph)],
    gear: [],
    steer: [],
    brake: [],
    yaw: [],
    ids: new Map([[id, { msg: 'found', size: len }]]),
    speedIds: [id],
  };
}

function fieldKph(field: SpeedField, data: ArrayLike<number>): number {
  return (readField(field, data) - field.offset) * field.kphPerCount;
}

/** A count just below the zero is a standing car, not a reversing one. */
function toMps(kph: number): number {
  return Math.max(0, kph) / 3.6;
}
