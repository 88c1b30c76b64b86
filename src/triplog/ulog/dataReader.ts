/*
 * Streams chosen numbers out of a trip log without decoding whole records. `visitorOf` works out
 * the byte offsets of the wanted fields once; `readRecords` then steps from message to message and
 * hands each data record to the visitor at its number. A message cut by the end of a block waits
 * in `rest` for the next one. Record numbers are taken as places in `ALL_FORMATS`, so the file
 * must have subscribed its formats in that order.
 */
import { type FieldType, MSG } from './container';
import { ALL_FORMATS } from './ulogRecords';

/**
 * 7 bytes of magic, 1 of version and 8 of start time.
 */
const FILE_HEADER_BYTES = 16;
const MESSAGE_HEADER_BYTES = 3;
const TWO_POW_32 = 2 ** 32;

const SIZES: Record<FieldType, number> = {
  int8_t: 1,
  int16_t: 2,
  int32_t: 4,
  int64_t: 8,
  uint8_t: 1,
  uint16_t: 2,
  uint32_t: 4,
  uint64_t: 8,
  float: 4,
  double: 8,
  bool: 1,
  char: 1,
};

const READ: Partial<Record<FieldType, (view: DataView, at: number) => number>> = {
  uint8_t: (view, at) => view.getUint8(at),
  // Low half first: 5 and 256 give 2 ** 40 + 5. Exact up to 2 ** 53.
  uint64_t: (view, at) => view.getUint32(at, true) + TWO_POW_32 * view.getUint32(at + 4, true),
  float: (view, at) => view.getFloat32(at, true),
  double: (view, at) => view.getFloat64(at, true),
};

/** Gets the values of the fields asked for, in their order. */
export type Visit = (...values: number[]) => void;
type Visitor = (view: DataView, at: number) => void;

/** Visits records in a file of this app, up to where it was cut off: of each format named, some single numbers. */
export async function readRecords(
  blocks: AsyncIterable<Uint8Array>,
  wanted: Record<string, { fields: readonly string[]; visit: Visit }>,
): Promise<void> {
  const visitors = ALL_FORMATS.map(({ name }) => wanted[name] && visitorOf(name, wanted[name]));
  let rest = new Uint8Array(0);
  let at = FILE_HEADER_BYTES;
  for await (const block of blocks) {
    const bytes = new Uint8Array(rest.length + block.length);
    bytes.set(rest);
    bytes.set(block, rest.length);
    const view = new DataView(bytes.buffer);
    while (at + MESSAGE_HEADER_BYTES <= bytes.length) {
      const end = at + MESSAGE_HEADER_BYTES + view.getUint16(at, true);
      if (end > bytes.length) break;
      const isData = view.getUint8(at + 2) === MSG.data;
      if (isData)
        visitors[view.getUint16(at + MESSAGE_HEADER_BYTES, true)]?.(view, at + MESSAGE_HEADER_BYTES + 2);
      at = end;
    }
    rest = bytes.subarray(at);
    // Above 0 only while the file header is incomplete: a first block of 10 bytes leaves 6 to
    // skip.
    at = Math.max(0, at - bytes.length);
  }
}

function visitorOf(name: string, { fields, visit }: { fields: readonly string[]; visit: Visit }): Visitor {
  const places = new Map<string, { type: FieldType; offset: number }>();
  let offset = 0;
  // Fields lie without gaps: `lat_deg` of `gnss` starts at 16, behind two fields of 8 bytes.
  for (const { name: field, type, count = 1 } of ALL_FORMATS.find(format => format.name === name)!.fields) {
    places.set(field, { type, offset });
    offset += SIZES[type] * count;
  }
  const readers = fields.map(field => {
    const { type, offset } = places.get(field)!;
    const read = READ[type]!;
    return (view: DataView, at: number) => read(view, at + offset);
  });
  return (view, at) => visit(...readers.map(read => read(view, at)));
}
