/**
 * The search file: everything one map region offers to a search without a network. It is read by random
 * access, never loaded whole. Everything is little-endian; coordinates are i32 microdegrees, latitude first;
 * texts are a u16 length and UTF-8, named by their offset in the string area.
 *
 *   header | strings | entities | addresses | token tables | entrances | hours | "ZELH" | places | cells | "ZELP" | "ZELE"
 *
 * The header tells where each table lies; the optional sections are found from the end of the file.
 */

export const SEARCH_MAGIC = 'VIRU';
export const SEARCH_FORMAT = 1;

export const HEADER_BYTES = 76;
export const ENTITY_BYTES = 44;
export const ADDRESS_BYTES = 12;
export const TRAILER_BYTES = 12;
export const ENTRANCE_BYTES = 16;
export const PLACE_BYTES = 16;
export const CELL_BYTES = 8;

export const FLAG_ENTRANCES = 1;
export const FLAG_PLACES = 2;
/** Opening hours, which are read only together with places. */
export const FLAG_HOURS = 4;

export const ENTRANCE_MAGIC = 'ZELE';
export const PLACE_MAGIC = 'ZELP';
export const HOURS_MAGIC = 'ZELH';

/** An absent text or entity. */
export const NONE = 0xffffffff;
/** The schedule number of a place without opening hours. */
export const HOURS_NONE = 0xffff;
export const WEEK_MIN = 7 * 24 * 60;

/** Degrees per stored coordinate unit. */
export const COORD_SCALE = 0.000001;

/** Degrees of a stored coordinate. Dividing gives the very number that was written; the scale is not exact. */
export function degreesOf(stored: number): number {
  return stored / 1e6;
}

/** A settlement, a street, or a point of interest. */
export const EntityKind = { place: 1, street: 2, poi: 3 } as const;
export type EntityKind = (typeof EntityKind)[keyof typeof EntityKind];

/** Metres per unit of a settlement's stored reach. */
export const REACH_UNIT_M = 250;

/** By the category byte of a place record; 0 is none. */
export const PLACE_CATEGORIES = [null, 'fuel', 'charging', 'cafe', 'food', 'pharmacy', 'parking'] as const;
export type PlaceCategory = NonNullable<(typeof PLACE_CATEGORIES)[number]>;

export const PlaceFlag = { open24h: 1, diesel: 2, lpg: 4, octane92: 8, octane95: 16, octane98: 32 } as const;

/** Places are grouped in cells of 0.01 degree, counted from the South Pole and from 180 degrees west. */
export const CELL_E6 = 10000;
export const CELL_COLS = 36000;

/** Row of a latitude in microdegrees. */
export function cellRow(latE6: number): number {
  return Math.floor((latE6 + 90_000_000) / CELL_E6);
}

/** Column of a longitude in microdegrees. */
export function cellCol(lonE6: number): number {
  return Math.min(CELL_COLS - 1, Math.floor((lonE6 + 180_000_000) / CELL_E6));
}

export interface SearchHeader {
  flags: number;
  entities: number;
  settlements: number;
  addresses: number;
  tokens: number;
  stringsAt: number;
  entitiesAt: number;
  addressesAt: number;
  tokenOffsetsAt: number;
  tokenBlobAt: number;
  postingStartsAt: number;
  postingsAt: number;
  osmDate: string;
  builtAt: number;
  size: number;
}

/** Reads the first HEADER_BYTES of a file; throws when it is no search file of this format. */
export function parseHeader(bytes: Uint8Array): SearchHeader {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const magic = String.fromCharCode(...bytes.subarray(0, 4));
  const format = view.getUint16(4, true);
  if (magic !== SEARCH_MAGIC || format !== SEARCH_FORMAT) {
    throw new Error(`not a format-${SEARCH_FORMAT} search file (${magic} ${format})`);
  }
  const u32 = (offset: number) => view.getUint32(offset, true);
  return {
    flags: view.getUint16(6, true),
    entities: u32(8),
    settlements: u32(12),
    addresses: u32(16),
    tokens: u32(20),
    stringsAt: u32(24),
    entitiesAt: u32(28),
    addressesAt: u32(32),
    tokenOffsetsAt: u32(36),
    tokenBlobAt: u32(40),
    postingStartsAt: u32(44),
    postingsAt: u32(48),
    osmDate: String.fromCharCode(...bytes.subarray(52, 68)).split('\0')[0],
    builtAt: u32(68),
    size: u32(72),
  };
}

const utf8 = new TextDecoder('utf-8', { ignoreBOM: true });

export function decodeUtf8(bytes: Uint8Array): string {
  return utf8.decode(bytes);
}
