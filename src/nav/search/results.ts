import { rad } from '../geo/angle';
import { EARTH_RADIUS_M, type LatLon } from '../geo/frame';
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

export const entityKey = ({ id }: Pick<Entity, 'id'>) => `e${id}`;

export const addressKey = ({ index }: Pick<House, 'index'>) => `a${index}`;

export function entityResult(file: SearchFile, entity: Entity, score = 0): SearchResult {
  return {
    key: entityKey(entity),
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
  address: House,
  score = 0,
): SearchResult {
  const { index, house, lat, lon } = address;
  return {
    key: addressKey(address),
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

/**
 * What a find loses for lying far from where the driver is: 2 for the first kilometre, 7 for 9, 14 for 99. Thousands are
 * weighed for a letter, and no replay depends on it: so it asks the engine's own functions, which are ready at once.
 */
export function distancePenalty(near: LatLon | null): (point: LatLon) => number {
  if (!near) return () => 0;
  const { lat, lon } = near;
  const cosLat = Math.cos(rad(lat));
  return point => {
    const halfLat = Math.sin(rad(point.lat - lat) / 2);
    const halfLon = Math.sin(rad(point.lon - lon) / 2);
    const h = halfLat * halfLat + cosLat * Math.cos(rad(point.lat)) * halfLon * halfLon;
    return 7 * Math.log10(1 + (2 * EARTH_RADIUS_M * Math.asin(Math.sqrt(h))) / 1000);
  };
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
