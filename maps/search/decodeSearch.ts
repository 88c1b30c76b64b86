/**
 * Reads a whole search file into plain records, slowly and without the app's reader, so that tests can hold
 * what was written against what was meant.
 */

export interface DecodedEntity {
  kind: number;
  reachM: number;
  rank: number;
  lat: number;
  lon: number;
  name: string;
  nameEn: string | null;
  tag: string;
  /** Name of the settlement that it lies in. */
  parent: string | null;
  /** Names of a settlement's children. */
  children: string[];
  houses: { number: string; lat: number; lon: number; entrances: (string | null)[] }[];
}

export interface DecodedStop {
  cell: number;
  category: number;
  name: string | null;
  lat: number;
  lon: number;
  flags: number;
  hours: number[] | null;
}

export interface DecodedSearch {
  osmDate: string;
  settlements: number;
  entities: DecodedEntity[];
  /** The names of the entities listed under each word. */
  words: [word: string, names: string[]][];
  stops: DecodedStop[];
}

const NONE = 0xffffffff;

export function decodeSearch(bytes: Uint8Array): DecodedSearch {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const u8 = (at: number) => view.getUint8(at);
  const u16 = (at: number) => view.getUint16(at, true);
  const u32 = (at: number) => view.getUint32(at, true);
  const position = (at: number) => ({
    lat: view.getInt32(at, true) / 1e6,
    lon: view.getInt32(at + 4, true) / 1e6,
  });
  const ascii = (at: number, length: number) => String.fromCharCode(...bytes.subarray(at, at + length));
  const text = (ref: number) => {
    const at = u32(24) + ref;
    return ref === NONE ? null : new TextDecoder().decode(bytes.subarray(at + 2, at + 2 + u16(at)));
  };
  const range = (from: number, to: number) => Array.from({ length: to - from }, (_, i) => from + i);
  if (ascii(0, 4) !== 'VIRU' || u16(4) !== 1) throw new Error('not a search file');
  if (u32(72) !== bytes.length) throw new Error('the header tells another size');

  const flags = u16(6);
  const [entityCount, settlements, , wordCount] = [8, 12, 16, 20].map(u32);
  const [entitiesAt, addressesAt, wordOffsetsAt, wordsAt, startsAt, postingsAt] = [
    28, 32, 36, 40, 44, 48,
  ].map(u32);

  /** A section named by 12 bytes that end in its magic. */
  const section = (trailerAt: number, magic: string) => {
    if (ascii(trailerAt + 8, 4) !== magic) throw new Error(`${magic} is missing`);
    return { at: u32(trailerAt), count: u32(trailerAt + 4) };
  };
  const entrances = flags & 1 ? section(bytes.length - 12, 'ZELE') : { at: 0, count: 0 };
  const entrancesOf = (address: number) =>
    range(0, entrances.count)
      .map(i => entrances.at + 16 * i)
      .filter(at => u32(at) === address)
      .map(at => text(u32(at + 4)));

  const nameOf = (id: number) => text(u32(entitiesAt + 44 * id + 12))!;
  const entities = range(0, entityCount).map((id): DecodedEntity => {
    const at = entitiesAt + 44 * id;
    return {
      kind: u8(at),
      reachM: u8(at + 1) * 250,
      rank: u16(at + 2),
      ...position(at + 4),
      name: nameOf(id),
      nameEn: text(u32(at + 16)),
      tag: text(u32(at + 20))!,
      parent: u32(at + 24) === NONE ? null : nameOf(u32(at + 24)),
      children: range(u32(at + 36), u32(at + 36) + u32(at + 40)).map(nameOf),
      houses: range(u32(at + 28), u32(at + 28) + u32(at + 32)).map(h => ({
        number: text(u32(addressesAt + 12 * h))!,
        ...position(addressesAt + 12 * h + 4),
        entrances: entrancesOf(h),
      })),
    };
  });

  const words = range(0, wordCount).map((w): [string, string[]] => {
    const [start, end] = [u32(wordOffsetsAt + 4 * w), u32(wordOffsetsAt + 4 * w + 4)];
    const ids = range(u32(startsAt + 4 * w), u32(startsAt + 4 * w + 4)).map(i => u32(postingsAt + 4 * i));
    return [ascii(wordsAt + start, end - start), ids.map(nameOf)];
  });

  const stops: DecodedStop[] = [];
  if (flags & 2) {
    const places = section(bytes.length - 24, 'ZELP');
    const cellsAt = places.at + 16 * places.count;
    const hours = flags & 4 ? section(places.at - 12, 'ZELH') : null;
    const firstAt = hours ? hours.at + 2 * places.count + (places.count % 2 ? 2 : 0) : 0;
    const scheduleOf = (place: number) => {
      const number = hours ? u16(hours.at + 2 * place) : 65535;
      if (!hours || number === 65535) return null;
      const rangesAt = firstAt + 4 * (hours.count + 1);
      const [first, last] = [u32(firstAt + 4 * number), u32(firstAt + 4 * number + 4)];
      return range(2 * first, 2 * last).map(i => u16(rangesAt + 2 * i));
    };
    for (let cell = cellsAt; cell + 8 < bytes.length - 24; cell += 8) {
      for (const place of range(u32(cell + 4), u32(cell + 12))) {
        const at = places.at + 16 * place;
        stops.push({
          cell: u32(cell),
          category: u8(at + 14),
          name: text(u32(at + 8)),
          ...position(at),
          flags: u16(at + 12),
          hours: scheduleOf(place),
        });
      }
    }
  }
  return { osmDate: ascii(52, 16).split('\0')[0], settlements, entities, words, stops };
}
