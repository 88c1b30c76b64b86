import type { ByteSource } from '../mapmatch/graph/byteSource';
import { remember } from './answerCache';
import { fold } from './fold';
import { pagedSource } from './pagedSource';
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

/** A settlement, a street or a point of interest. Names and the tag are string references, or NONE. */
export interface Entity {
  id: number;
  /** `EntityKind`; any other value counts as a point of interest. */
  kind: number;
  /** 0: as far as its kind usually reaches. */
  reachM: number;
  /** 0 to 65535. */
  rank: number;
  lat: number;
  lon: number;
  nameAt: number;
  nameEnAt: number;
  tagAt: number;
  /** The settlement that it lies in, or NONE. */
  parent: number;
  /** Its addresses are a run, and so are its children. */
  addr: number;
  naddr: number;
  child: number;
  nchild: number;
}

export interface Section {
  at: number;
  count: number;
}

/** Numbers of an address record: string reference of the house number, latitude and longitude as stored. */
export const ADDRESS_NUMBERS = ADDRESS_BYTES / 4;

const KIB = 1024;
const BLOCK_ADDRESSES = 1024;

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
    const view = viewOf(this.tables.read(this.header.entitiesAt + id * ENTITY_BYTES, ENTITY_BYTES));
    return {
      id,
      kind: view.getUint8(0),
      reachM: view.getUint8(1) * REACH_UNIT_M,
      rank: view.getUint16(2, true),
      lat: degreesOf(view.getInt32(4, true)),
      lon: degreesOf(view.getInt32(8, true)),
      nameAt: view.getUint32(12, true),
      nameEnAt: view.getUint32(16, true),
      tagAt: view.getUint32(20, true),
      parent: view.getUint32(24, true),
      addr: view.getUint32(28, true),
      naddr: view.getUint32(32, true),
      child: view.getUint32(36, true),
      nchild: view.getUint32(40, true),
    };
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

  /** u32 values that must not be changed. */
  numbers(at: number, count: number): Uint32Array {
    const { buffer, byteOffset } = aligned(this.read(at, 4 * count));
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
