/*
 * Finds the places inside a box while reading little of the file. The list of occupied cells is
 * read once; for each row of the box a binary search in it gives a run of cells, whose place
 * records lie side by side and are read in one go. Cells only narrow the choice, and each record
 * is then tested against the box itself. A place's number ties things together: it gives the
 * record's position, the key and the entry in the opening hours.
 */
import { once, remember } from './answerCache';
import type { SearchFile, Section } from './searchFile';
import {
  CELL_BYTES,
  CELL_COLS,
  cellCol,
  cellRow,
  degreesOf,
  HOURS_NONE,
  PLACE_BYTES,
  PLACE_CATEGORIES,
  type PlaceCategory,
  TRAILER_BYTES,
} from './searchFormat';

/** A place for a stop on the way. */
export interface IndexPlace {
  /** "p" and the place's number in its file. */
  key: string;
  category: PlaceCategory;
  name: string | null;
  lat: number;
  lon: number;
  /** `PlaceFlag` bits. */
  flags: number;
  /** Opening and closing minutes of the week in turn; null when unknown. */
  hours: number[] | null;
}

/**
 * Degrees, with all edges inside. West must not exceed east, so a box across the 180th meridian
 * has to be asked for as two.
 */
export interface Box {
  south: number;
  west: number;
  north: number;
  east: number;
}

/** The places for a stop, which the file keeps by cells of the map. */
export class Stops {
  private readonly cells = once(() => readCells(this.file, this.section));
  /** Where the schedules begin, and their opening and closing minutes. */
  private readonly schedules: { firstAt: number; rangesAt: number } | null;

  constructor(
    private readonly file: SearchFile,
    private readonly section: Section,
  ) {
    const { hoursSection } = file;
    const numbersBytes = 2 * section.count;
    // Pads the two-byte schedule numbers to a multiple of four: 3 places take 6 bytes and 2 of
    // padding, 4 places take 8 and none.
    const firstAt = hoursSection ? hoursSection.at + numbersBytes + (numbersBytes % 4) : 0;
    // One offset more than there are schedules, so that the last one has an end too.
    this.schedules = hoursSection && { firstAt, rangesAt: firstAt + 4 * (hoursSection.count + 1) };
  }

  /** Rows from south to north, the cells of a row from west to east. */
  within(box: Box, categories?: ReadonlySet<string>): IndexPlace[] {
    if (box.south > box.north || box.west > box.east) return [];
    const { keys, first } = this.cells();
    // Rounded outwards, so a place right on an edge is not lost to rounding. At worst a
    // neighbouring cell is read in vain, and `isWanted` drops its places.
    const [firstCol, lastCol] = [cellCol(floorE6(box.west, 180)), cellCol(ceilE6(box.east, 180))];
    const lastRow = cellRow(ceilE6(box.north, 90));
    const isWanted = (category: PlaceCategory, lat: number, lon: number) =>
      lat >= box.south &&
      lat <= box.north &&
      lon >= box.west &&
      lon <= box.east &&
      (!categories || categories.has(category));
    const found: IndexPlace[] = [];
    for (let row = cellRow(floorE6(box.south, 90)); row <= lastRow; row++) {
      // Row 13656 and column 21079 make key 491637079. Empty cells are not listed, so a row
      // without places gives `from === to` and reads nothing.
      const from = lowerBound(keys, row * CELL_COLS + firstCol);
      const to = lowerBound(keys, row * CELL_COLS + lastCol + 1);
      if (from < to) found.push(...this.read(first[from], first[to], isWanted));
    }
    return found;
  }

  private read(
    from: number,
    to: number,
    isWanted: (category: PlaceCategory, lat: number, lon: number) => boolean,
  ): IndexPlace[] {
    const records = this.file.view(this.section.at + from * PLACE_BYTES, (to - from) * PLACE_BYTES);
    const found: IndexPlace[] = [];
    for (let place = from; place < to; place++) {
      const at = (place - from) * PLACE_BYTES;
      // 0 gives null and an unknown byte undefined; both are passed over below.
      const category = PLACE_CATEGORIES[records.getUint8(at + 14)];
      const lat = degreesOf(records.getInt32(at, true));
      const lon = degreesOf(records.getInt32(at + 4, true));
      // Tested before the name and hours are fetched, so these are read only for places that are
      // returned.
      if (!category || !isWanted(category, lat, lon)) continue;
      found.push({
        key: `p${place}`,
        category,
        name: this.file.text(records.getUint32(at + 8, true)),
        lat,
        lon,
        flags: records.getUint16(at + 12, true),
        hours: this.hoursOf(place),
      });
    }
    return found;
  }

  private hoursOf(place: number): number[] | null {
    const { hoursSection } = this.file;
    if (!hoursSection) return null;
    const number = this.file.view(hoursSection.at + 2 * place, 2).getUint16(0, true);
    return number === HOURS_NONE ? null : this.schedule(number);
  }

  private readonly schedule = remember(number => {
    // Never null here: `hoursOf` returns earlier when the file has no hours.
    const { firstAt, rangesAt } = this.schedules!;
    const [first, end] = this.file.numbers(firstAt + 4 * number, 2);
    const minutes = this.file.view(rangesAt + 4 * first, 4 * (end - first));
    // Each range is two u16, opening and closing: offsets 3 and 5 give 8 bytes and 4 numbers.
    return Array.from({ length: 2 * (end - first) }, (_, i) => minutes.getUint16(2 * i, true));
  });
}

/** The cells that hold places, and after them an end mark of which only `first` is read. */
function readCells(file: SearchFile, { at, count }: Section) {
  const cellsAt = at + count * PLACE_BYTES;
  // The number of cells is not stored but follows from the file's end, where exactly two trailers
  // must come after them. It includes the end mark.
  const cells = (file.header.size - 2 * TRAILER_BYTES - cellsAt) / CELL_BYTES;
  const numbers = file.numbers(cellsAt, 2 * cells);
  return {
    keys: Uint32Array.from({ length: cells - 1 }, (_, i) => numbers[2 * i]),
    first: Uint32Array.from({ length: cells }, (_, i) => numbers[2 * i + 1]),
  };
}

/**
 * Index of the first key not below `key`, or `keys.length` if there is none; the keys must ascend.
 * In 4, 7, 9 the key 8 gives 2 and 10 gives 3.
 */
function lowerBound(keys: Uint32Array, key: number): number {
  let low = 0;
  let high = keys.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (keys[middle] < key) low = middle + 1;
    else high = middle;
  }
  return low;
}

/**
 * Held at the South Pole or 180 degrees west, so a box that goes further, even to -Infinity,
 * starts at row or column 0.
 */
function floorE6(degrees: number, limit: number): number {
  return Math.max(-limit * 1e6, Math.floor(degrees * 1e6));
}

function ceilE6(degrees: number, limit: number): number {
  return Math.min(limit * 1e6, Math.ceil(degrees * 1e6));
}
