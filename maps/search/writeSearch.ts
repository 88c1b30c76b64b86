import { haversineM } from '../../src/nav/geo/geodesy';
import {
  CELL_COLS,
  COORD_SCALE,
  cellCol,
  cellRow,
  ENTRANCE_MAGIC,
  type EntityKind,
  FLAG_ENTRANCES,
  FLAG_HOURS,
  FLAG_PLACES,
  HOURS_MAGIC,
  HOURS_NONE,
  NONE,
  PLACE_CATEGORIES,
  PLACE_MAGIC,
  type PlaceCategory,
  REACH_UNIT_M,
  SEARCH_FORMAT,
  SEARCH_MAGIC,
} from '../../src/nav/search/searchFormat';
import { MapFileWriter } from '../mapFileWriter';
import { indexWords, type Named } from './indexWords';

/** What a search file offers. Sections without content are left out of it. */
export interface SearchContent {
  /** Cities and towns first, in the order in which a driver is offered them. */
  settlements: SettlementEntry[];
  /** What lies in no settlement. */
  elsewhere: SearchEntry[];
  /** Places for a stop on the way. */
  stops: StopPlace[];
}

export interface SearchEntry extends Named {
  kind: EntityKind;
  /** OpenStreetMap key and value, as in place=city. */
  tag: string;
  lat: number;
  lon: number;
  /** Importance from 0 to 1. */
  rank: number;
  houses?: House[];
}

export interface SettlementEntry extends SearchEntry {
  children: SearchEntry[];
}

export interface House {
  number: string;
  lat: number;
  lon: number;
  entrances?: { label: string | null; lat: number; lon: number }[];
}

export interface StopPlace {
  category: PlaceCategory;
  name: string | null;
  lat: number;
  lon: number;
  /** `PlaceFlag` bits. */
  flags: number;
  /** Opening and closing minutes of the week in turn, or null when unknown. */
  hours: number[] | null;
}

export function writeSearch(content: SearchContent, osmDate: string): Uint8Array<ArrayBuffer> {
  const entities = numberEntities(content);
  const houses = entities.flatMap(({ entry }) => entry.houses ?? []);
  const entrances = houses.flatMap(({ entrances = [] }, address) =>
    entrances.map(entrance => ({ address, ...entrance })),
  );
  const stops = content.stops.toSorted((a, b) => cellKey(a) - cellKey(b));
  const words = indexWords(entities.map(({ entry }) => entry));

  const flags =
    (entrances.length > 0 ? FLAG_ENTRANCES : 0) |
    (stops.length > 0 ? FLAG_PLACES : 0) |
    (stops.some(stop => stop.hours) ? FLAG_HOURS : 0);
  const out = new MapFileWriter();
  out.ascii(SEARCH_MAGIC);
  out.u16(SEARCH_FORMAT);
  out.u16(flags);
  out.u32(entities.length);
  out.u32(content.settlements.length);
  out.u32(houses.length);
  out.u32(words.length);
  const tableOffsetsAt = out.length;
  for (const _ of TABLES) out.u32(0);
  out.ascii(osmDate, 16);
  const stampAt = out.length;
  out.u32(0);
  const sizeAt = out.length;
  out.u32(0);
  const beginTable = (table: (typeof TABLES)[number]) => {
    out.align();
    out.patchU32(tableOffsetsAt + 4 * TABLES.indexOf(table), out.length);
  };

  beginTable('strings');
  const refOf = writeStrings(out, [
    ...entities.flatMap(({ entry }) => [entry.name, entry.nameEn, entry.tag]),
    ...houses.map(house => house.number),
    ...entrances.map(entrance => entrance.label),
    ...stops.map(stop => stop.name),
  ]);
  beginTable('entities');
  for (const { entry, parent, firstHouse, firstChild, children } of entities) {
    out.u8(entry.kind);
    out.u8(children ? reachOf(entry, children) : 0);
    out.u16(Math.round(entry.rank * 65535));
    writePosition(out, entry);
    out.u32(refOf(entry.name));
    out.u32(refOf(entry.nameEn));
    out.u32(refOf(entry.tag));
    out.u32(parent);
    out.u32(firstHouse);
    out.u32(entry.houses?.length ?? 0);
    out.u32(firstChild);
    out.u32(children?.length ?? 0);
  }
  beginTable('addresses');
  for (const house of houses) {
    out.u32(refOf(house.number));
    writePosition(out, house);
  }
  beginTable('tokenOffsets');
  writeStarts(out, words, ({ word }) => word.length);
  beginTable('tokenTexts');
  for (const { word } of words) out.ascii(word);
  beginTable('postingStarts');
  writeStarts(out, words, ({ ids }) => ids.length);
  beginTable('postings');
  for (const id of words.flatMap(({ ids }) => ids)) out.u32(id);

  const entrancesAt = out.length;
  for (const entrance of entrances) {
    out.u32(entrance.address);
    out.u32(refOf(entrance.label));
    writePosition(out, entrance);
  }
  if (flags & FLAG_PLACES) writeStops(out, stops, refOf);
  // The trailer of the places is looked for before that of the entrances, even in a file without entrances.
  if (flags !== 0) writeTrailer(out, entrancesAt, entrances.length, ENTRANCE_MAGIC);
  out.patchU32(sizeAt, out.length);
  out.stamp(stampAt);
  return out.finish();
}

/** The tables in the order in which the header gives their offsets. */
const TABLES = [
  'strings',
  'entities',
  'addresses',
  'tokenOffsets',
  'tokenTexts',
  'postingStarts',
  'postings',
] as const;

interface NumberedEntity {
  entry: SearchEntry;
  parent: number;
  firstHouse: number;
  firstChild: number;
  /** Null for what is no settlement. */
  children: SearchEntry[] | null;
}

/** Settlements come first, then the children of each in turn: so both they and their houses are runs. */
function numberEntities({ settlements, elsewhere }: SearchContent): NumberedEntity[] {
  const numbered: NumberedEntity[] = [];
  let nextHouse = 0;
  const add = (entry: SearchEntry, rest: Pick<NumberedEntity, 'parent' | 'firstChild' | 'children'>) => {
    numbered.push({ entry, firstHouse: nextHouse, ...rest });
    nextHouse += entry.houses?.length ?? 0;
  };
  let firstChild = settlements.length;
  for (const settlement of settlements) {
    add(settlement, { parent: NONE, firstChild, children: settlement.children });
    firstChild += settlement.children.length;
  }
  settlements.forEach(({ children }, parent) => {
    for (const child of children) add(child, { parent, firstChild: 0, children: null });
  });
  for (const entry of elsewhere) add(entry, { parent: NONE, firstChild: 0, children: null });
  return numbered;
}

/** The app asks for the settlement of points as far as this from a house. */
const AROUND_HOUSE_M = 300;

/** A settlement's reach takes in all of its houses and what lies around them: the app looks no farther. */
function reachOf(settlement: SearchEntry, children: SearchEntry[]): number {
  const houses = [settlement, ...children].flatMap(entry => entry.houses ?? []);
  if (houses.length === 0) return 0;
  const farthestM = houses.reduce((far, house) => Math.max(far, haversineM(settlement, house)), 0);
  return Math.min(255, Math.ceil((farthestM + AROUND_HOUSE_M) / REACH_UNIT_M));
}

/** Writes each text once and gives the function that tells where it stands. */
function writeStrings(out: MapFileWriter, texts: (string | null | undefined)[]) {
  const start = out.length;
  const refs = new Map<string, number>();
  for (const text of texts) {
    if (!text || refs.has(text)) continue;
    const bytes = new TextEncoder().encode(text);
    refs.set(text, out.length - start);
    out.u16(bytes.length);
    out.raw(bytes);
  }
  return (text: string | null | undefined): number => (text ? refs.get(text)! : NONE);
}

/** Where each of several runs begins, and where the last one ends. */
function writeStarts<T>(out: MapFileWriter, runs: T[], lengthOf: (run: T) => number): void {
  let start = 0;
  for (const run of runs) {
    out.u32(start);
    start += lengthOf(run);
  }
  out.u32(start);
}

function writeStops(out: MapFileWriter, stops: StopPlace[], refOf: (text: string | null) => number): void {
  if (stops.some(stop => stop.hours)) writeHours(out, stops);
  const stopsAt = out.length;
  for (const stop of stops) {
    writePosition(out, stop);
    out.u32(refOf(stop.name));
    out.u16(stop.flags);
    out.u8(PLACE_CATEGORIES.indexOf(stop.category));
    out.u8(0);
  }
  stops.forEach((stop, i) => {
    if (i > 0 && cellKey(stop) === cellKey(stops[i - 1])) return;
    out.u32(cellKey(stop));
    out.u32(i);
  });
  out.u32(NONE);
  out.u32(stops.length);
  writeTrailer(out, stopsAt, stops.length, PLACE_MAGIC);
}

/** Many places keep the same hours: each schedule is written once, and every place names its number. */
function writeHours(out: MapFileWriter, stops: StopPlace[]): void {
  const schedules = new Map<string, { number: number; hours: number[] }>();
  for (const { hours } of stops) {
    if (hours && !schedules.has(`${hours}`)) schedules.set(`${hours}`, { number: schedules.size, hours });
  }
  out.align();
  const hoursAt = out.length;
  for (const { hours } of stops) out.u16(hours ? schedules.get(`${hours}`)!.number : HOURS_NONE);
  out.align();
  const lists = [...schedules.values()].map(schedule => schedule.hours);
  writeStarts(out, lists, hours => hours.length / 2);
  for (const minute of lists.flat()) out.u16(minute);
  writeTrailer(out, hoursAt, lists.length, HOURS_MAGIC);
}

function writeTrailer(out: MapFileWriter, offset: number, count: number, magic: string): void {
  out.u32(offset);
  out.u32(count);
  out.ascii(magic);
}

function writePosition(out: MapFileWriter, { lat, lon }: { lat: number; lon: number }): void {
  out.i32(Math.round(lat / COORD_SCALE));
  out.i32(Math.round(lon / COORD_SCALE));
}

function cellKey({ lat, lon }: StopPlace): number {
  return cellRow(Math.round(lat / COORD_SCALE)) * CELL_COLS + cellCol(Math.round(lon / COORD_SCALE));
}
