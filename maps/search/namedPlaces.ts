import { fold } from '../../src/nav/search/fold';
import { type Box, distanceM, type Extract, type Position } from '../osm/extract';
import { SETTLEMENT_KINDS, type SettlementKind, type Settlements } from '../places/settlements';
import { findFeatures, otherNamesOf } from './findFeatures';
import type { House } from './writeSearch';

/** A settlement, or a named place in or outside of one, such as a suburb. */
export interface Place {
  tags: Record<string, string>;
  position: Position;
}

/** Houses stand this far at most from the middle of a large city. Farther off, another place bears the name. */
const SAME_PLACE_M = 15_000;

/** The named places of a region, and which of them an address means where houses are numbered without streets. */
export class Places {
  /** The places that are no settlements. */
  readonly list: Place[] = [];
  private readonly byName = new Map<string, Place[]>();
  private readonly houses = new Map<Place, House[]>();

  constructor(extract: Extract, box: Box, settlements: Settlements) {
    for (const settlement of settlements.list) this.index(settlement);
    for (const { tags, position } of findFeatures(extract, box, ['place'])) {
      if (tags.name && !SETTLEMENT_KINDS.includes(tags.place as SettlementKind)) this.add({ tags, position });
    }
  }

  /** The houses of a place, for one more to be added. The place is made here when the map lacks it. */
  ofAddress(name: string, position: Position): House[] {
    const [nearest] = (this.byName.get(nameKey(name)) ?? [])
      .map(place => ({ place, distanceM: distanceM(place.position, position) }))
      .filter(({ distanceM }) => distanceM < SAME_PLACE_M)
      .sort((a, b) => a.distanceM - b.distanceM);
    const place = nearest?.place ?? this.add({ tags: { name, place: 'locality' }, position });
    const houses = this.houses.get(place) ?? [];
    this.houses.set(place, houses);
    return houses;
  }

  housesOf(place: Place): House[] | undefined {
    return this.houses.get(place);
  }

  private add(place: Place): Place {
    this.list.push(place);
    this.index(place);
    return place;
  }

  private index(place: Place): void {
    for (const key of new Set([place.tags.name, ...otherNamesOf(place.tags)].map(nameKey))) {
      this.byName.set(key, [...(this.byName.get(key) ?? []), place]);
    }
  }
}

function nameKey(name: string): string {
  return fold(name).join(' ');
}
