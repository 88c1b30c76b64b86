import type { LatLon } from '../geo/frame';
import { haversineM } from '../geo/geodesy';
import type { Entrances, LabelledEntrance } from './entrances';
import type { Entity, SearchFile } from './searchFile';
import { EntityKind } from './searchFormat';

/** A find of any search, by text or by position. */
export interface SearchResult {
  /** Unique in one file: "e" and an entity, "a" and an address, and for an entrance a further "e" and its number. */
  key: string;
  kind: 'place' | 'street' | 'poi' | 'address';
  /** In the local language; of an address the name of its street, or of the settlement itself. */
  name: string;
  nameEn: string | null;
  house: string | null;
  entrance: string | null;
  /** The labelled entrances of an address. */
  entrances: LabelledEntrance[];
  /** OpenStreetMap key and value, as in place=city. */
  tag: string;
  /** Null too for the address of a house that stands in a settlement without streets. */
  settlement: Names | null;
  lat: number;
  lon: number;
  /** Larger is better; 0 when nothing was ranked. */
  score: number;
}

export interface Names {
  name: string;
  nameEn: string | null;
}

/** A house number of a street or a settlement. */
export interface House {
  /** Index of the address record. */
  index: number;
  house: string;
  lat: number;
  lon: number;
}

export function entityResult(file: SearchFile, entity: Entity, score = 0): SearchResult {
  return {
    key: `e${entity.id}`,
    kind: kindOf(entity),
    ...namesOf(file, entity),
    house: null,
    entrance: null,
    entrances: [],
    tag: file.string(entity.tagAt),
    settlement: settlementOf(file, entity),
    lat: entity.lat,
    lon: entity.lon,
    score,
  };
}

export function addressResult(
  file: SearchFile,
  entrances: Entrances,
  owner: Entity,
  { index, house, lat, lon }: House,
  score = 0,
): SearchResult {
  return {
    key: `a${index}`,
    kind: 'address',
    ...namesOf(file, owner),
    house,
    entrance: null,
    entrances: entrances.labelledOf(index),
    tag: file.string(owner.tagAt),
    settlement: owner.kind === EntityKind.place ? null : settlementOf(file, owner),
    lat,
    lon,
    score,
  };
}

/** What a find loses for lying far from where the driver is: 2 for the first kilometre, 7 for 9, 14 for 99. */
export function distancePenalty(near: LatLon | null, point: LatLon): number {
  return near ? 7 * Math.log10(1 + haversineM(near, point) / 1000) : 0;
}

function kindOf({ kind }: Entity): SearchResult['kind'] {
  if (kind === EntityKind.place) return 'place';
  return kind === EntityKind.street ? 'street' : 'poi';
}

function settlementOf(file: SearchFile, { parent }: Entity): Names | null {
  return parent < file.header.settlements ? namesOf(file, file.entity(parent)) : null;
}

function namesOf(file: SearchFile, { nameAt, nameEnAt }: Entity): Names {
  return { name: file.string(nameAt), nameEn: file.text(nameEnAt) };
}
