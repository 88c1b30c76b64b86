import type { ByteSource } from '../mapmatch/graph/byteSource';
import { remember } from './answerCache';
import { fold } from './fold';
import { keptPages, pagedSource } from './pagedSource';
import { houseKey } from './query';
import {
  ADDRESS_BYTES,
  decodeUtf8,
  degreesOf,
  ENTITY_BYTES,
  ENTRANCE_MAGIC,
  FLAG_ENTRANCES,
  FLAG_HOURS,
  FLAG_PLACES,
  HEADER_BYTES,
  HOURS_MAGIC,
  NONE,
  PLACE_MAGIC,
  parseHeader,
  REACH_UNIT_M,
  type SearchHeader,
  TRAILER_BYTES,
} from './searchFormat';

/**
 * A settlement, a street or a point of interest. Names and the tag are string references, or NONE. Its numbers are read
 * as they are asked for: a search weighs thousands of entities by few of them.
 */
export class Entity {
  constructor(
    readonly id: number,
    /** The table's numbers around it, and where its own begin. */
    private readonly page: Int32Array,
    private readonly at: number,
  ) {}

  /** `EntityKind`; any other value counts as a point of interest. */
  get kind(): number {
    return this.page[this.at] & 0xff;
  }

  /** 0: as far as its kind usually reaches. */
  get reachM(): number {
    return ((this.page[this.at] >> 8) & 0xff) * REACH_UNIT_M;
  }

  /** 0 to 65535. */
  get rank(): number {
    return this.page[this.at] >>> 16;
  }

  get lat(): number {
    return degreesOf(this.page[this.at + 1]);
  }

  get lon(): number {
    return degreesOf(this.page[this.at + 2]);
  }

  get nameAt(): number {
    return this.page[this.at + 3] >>> 0;
  }

  get nameEnAt(): number {
    return this.page[this.at + 4] >>> 0;
  }

  get tagAt(): number {
    return this.page[this.at + 5] >>> 0;
  }

  /** The settlement that it lies in, or NONE. */
  get parent(): number {
    return this.page[this.at + 6] >>> 0;
  }

  /** Its addresses are a run, and so are its children. */
  get addr(): number {
    return this.page[this.at + 7] >>> 0;
  }

  get naddr(): number {
    return this.page[this.at + 8] >>> 0;
  }

  get child(): number {
    return this.page[this.at + 9] >>> 0;
  }

  get nchild(): number {
    return this.page[this.at + 10] >>> 0;
  }
}

export interface Section {
  at: number;
  count: number;
}

/** Numbers of an address record: string reference of the house number, latitude and longitude as stored. */
export const ADDRESS_NUMBERS = ADDRESS_BYTES / 4;

const KIB = 1024;
const BLOCK_ADDRESSES = 1024;
const ENTITY_NUMBERS = ENTITY_BYTES / 4;
const PAGE_ENTITIES = 8192;
/** A whole country fits: one word may lead all over it. */
const MAX_ENTITY_PAGES = 64;

/** An open search file: where its tables lie, and its records one by one. Whoever opened the source closes it. */
export class SearchFile {
  readonly header: SearchHeader;
  readonly entranceSection: Section | null;
  readonly placeSection: Section | null;
  readonly hoursSection: Section | null;
  /** For what is read again and again all over its table: large pages, so that they are soon all there. */
  private readonly tables: ByteSource;
  /** For short runs far from each other, of which every question needs some others. */
  private readonly runs: ByteSource;

  private readonly entities = keptPages(MAX_ENTITY_PAGES, page => {
    const first = page * PAGE_ENTITIES;
    const count = Math.min(PAGE_ENTITIES, this.header.entities - first);
    return signed(this.read(this.header.entitiesAt + first * ENTITY_BYTES, count * ENTITY_BYTES));
  });

  /** Throws when the file is none, is cut off or lacks a section that its header promises. */
  constructor(source: ByteSource) {
    this.tables = pagedSource(source, { pageBytes: 512 * KIB, maxPages: 32 });
    this.runs = pagedSource(source, { pageBytes: 16 * KIB, maxPages: 256 });
    this.header = parseHeader(this.read(0, HEADER_BYTES));
    const { flags, size } = this.header;
    if (size !== source.size) throw new Error(`search file is ${source.size} bytes, header says ${size}`);
    this.entranceSection =
      flags & FLAG_ENTRANCES ? this.section(size - TRAILER_BYTES, ENTRANCE_MAGIC, 'entrance trailer') : null;
    // The last trailer has its place even in a file without entrances.
    this.placeSection =
      flags & FLAG_PLACES ? this.section(size - 2 * TRAILER_BYTES, PLACE_MAGIC, 'place trailer') : null;
    this.hoursSection =
      flags & FLAG_HOURS && this.placeSection
        ? this.section(this.placeSection.at - TRAILER_BYTES, HOURS_MAGIC, 'hours footer')
        : null;
  }

  /** The text at a string reference, which must not be NONE. */
  readonly string = remember(ref => {
    const at = this.header.stringsAt + ref;
    const [low, high] = this.tables.read(at, 2);
    return decodeUtf8(this.tables.read(at + 2, low + 256 * high));
  });

  /** The folded words of a text. */
  readonly wordsOf = remember(ref => fold(this.string(ref)));

  /** A text folded as a house number. */
  readonly houseOf = remember(ref => houseKey(this.string(ref)));

  /** The text at a string reference, or null for NONE. */
  text(ref: number): string | null {
    return ref === NONE ? null : this.string(ref);
  }

  entity(id: number): Entity {
    const page = Math.floor(id / PAGE_ENTITIES);
    return new Entity(id, this.entities(page), (id - page * PAGE_ENTITIES) * ENTITY_NUMBERS);
  }

  /** The address records of a street. */
  addresses({ addr, naddr }: Entity): Int32Array {
    return signed(this.runs.read(this.addressAt(addr), naddr * ADDRESS_BYTES));
  }

  /** The addresses of a whole city, in blocks that stay in memory: a car on its way asks for them every few seconds. */
  *addressBlocks(from: number, to: number): Generator<{ first: number; records: Int32Array }> {
    for (let first = from; first < to; first += BLOCK_ADDRESSES) {
      const count = Math.min(BLOCK_ADDRESSES, to - first);
      yield { first, records: signed(this.tables.read(this.addressAt(first), count * ADDRESS_BYTES)) };
    }
  }

  /** Bytes that must not be changed. */
  read(at: number, length: number): Uint8Array {
    return this.runs.read(at, length);
  }

  view(at: number, length: number): DataView {
    return viewOf(this.read(at, length));
  }

  /** Reads the records of all entities, a page at each step. */
  *readAhead(): Generator<void> {
    for (let page = 0; page * PAGE_ENTITIES < this.header.entities; page++) {
      this.entities(page);
      yield;
    }
  }

  /** u32 values that must not be changed. */
  numbers(at: number, count: number): Uint32Array {
    const { buffer, byteOffset } = aligned(this.tables.read(at, 4 * count));
    return new Uint32Array(buffer, byteOffset, count);
  }

  private addressAt(index: number): number {
    return this.header.addressesAt + index * ADDRESS_BYTES;
  }

  private section(trailerAt: number, magic: string, name: string): Section {
    const trailer = this.view(trailerAt, TRAILER_BYTES);
    const found = String.fromCharCode(...this.read(trailerAt + 8, 4));
    if (found !== magic) throw new Error(`search file: no ${name}`);
    return { at: trailer.getUint32(0, true), count: trailer.getUint32(4, true) };
  }
}

function viewOf({ buffer, byteOffset, byteLength }: Uint8Array): DataView {
  return new DataView(buffer, byteOffset, byteLength);
}

function signed(bytes: Uint8Array): Int32Array {
  const { buffer, byteOffset, byteLength } = aligned(bytes);
  return new Int32Array(buffer, byteOffset, byteLength / 4);
}

/** Typed arrays of numbers can only begin at a multiple of their size. */
function aligned(bytes: Uint8Array): Uint8Array {
  return bytes.byteOffset % 4 === 0 ? bytes : bytes.slice();
}
