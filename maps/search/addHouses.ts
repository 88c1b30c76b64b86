import { haversineM } from '../../src/nav/geo/geodesy';
import { foldHouse } from '../../src/nav/search/fold';
import { type Box, type Extract, MISSING_NODE, type Position } from '../osm/extract';
import { type Feature, findFeatures } from './findFeatures';
import type { Places } from './namedPlaces';
import type { Streets } from './streets';
import type { House } from './writeSearch';

/** A shop often repeats the address of its building; within this distance it is the same house. */
const SAME_HOUSE_M = 100;

/** Doors that no visitor is led to. */
const OTHER_DOORS = new Set(['no', 'garage', 'service', 'emergency', 'exit']);

/**
 * Puts every house number under its street, or under its place where houses are numbered without streets.
 * Returns how many name neither.
 */
export function addHouses(
  extract: Extract,
  box: Box,
  { streets, places }: { streets: Streets; places: Places },
): number {
  const streetOf = streetsByRelation(extract);
  let withoutStreet = 0;
  for (const feature of findFeatures(extract, box, ['addr:housenumber'])) {
    const { tags, position } = feature;
    const street = tags['addr:street'] ?? streetOf.get(keyOf(feature.kind, feature.index));
    const place = tags['addr:place'];
    if (!street && !place) {
      withoutStreet++;
      continue;
    }
    const houses = street ? streets.ofAddress(street, position).houses : places.ofAddress(place, position);
    const [lon, lat] = position;
    const entrances = feature.kind === 'way' ? entrancesOf(extract, feature.index) : [];
    const numbers = tags['addr:housenumber'].split(/[;,]/).map(number => number.trim());
    for (const number of numbers.filter(Boolean)) {
      const house = { number, lat, lon, entrances };
      if (!houses.some(other => isSame(other, house))) houses.push(house);
    }
  }
  return withoutStreet;
}

function isSame(a: House, b: House): boolean {
  return foldHouse(a.number) === foldHouse(b.number) && haversineM(a, b) < SAME_HOUSE_M;
}

/** Older addresses name no street but are members of a relation that does. */
function streetsByRelation({ relations, ways }: Extract): Map<string, string> {
  const streets = new Map<string, string>();
  for (let r = 0; r < relations.count; r++) {
    if (!['associatedStreet', 'street'].includes(relations.tag(r, 'type') ?? '')) continue;
    const members = relations.members[r].filter(({ index }) => index >= 0);
    const way = members.find(({ kind, role }) => kind === 'way' && role === 'street');
    const name = relations.tag(r, 'name') ?? (way && ways.tag(way.index, 'name'));
    if (!name) continue;
    for (const { kind, index } of members) streets.set(keyOf(kind, index), name);
  }
  return streets;
}

function keyOf(kind: Feature['kind'], index: number): string {
  return `${kind} ${index}`;
}

/** The doors on the outline of a building. */
function entrancesOf({ nodes, ways }: Extract, building: number): NonNullable<House['entrances']> {
  const outline = new Set(ways.refs.subarray(ways.first[building], ways.first[building + 1]));
  return [...outline].flatMap(node => {
    const kind = node === MISSING_NODE ? undefined : nodes.tag(node, 'entrance');
    if (!kind || OTHER_DOORS.has(kind)) return [];
    const [lon, lat]: Position = nodes.position(node);
    return [{ label: nodes.tag(node, 'ref') ?? null, lat, lon }];
  });
}
