import { ROAD_CLASS_NAMES } from '../../src/nav/mapmatch/graph/graphFormat';
import { fold, STOPWORDS } from '../../src/nav/search/fold';
import { type Box, distanceM, type Extract, inBox, type Position } from '../osm/extract';
import type { Settlement, Settlements } from '../places/settlements';
import { otherNamesOf } from './findFeatures';
import type { House } from './writeSearch';

export interface Street {
  settlement: Settlement | null;
  tags: Record<string, string>;
  /** Points of all its ways. */
  points: Position[];
  lengthM: number;
  houses: House[];
}

/** Streets of one name in one settlement are one street, unless they lie farther apart than this. */
const SAME_STREET_M = 1000;

const SEARCHED = new Set<string>([...ROAD_CLASS_NAMES, 'pedestrian']);

/** The named streets of a region, and which of them an address means. */
export class Streets {
  readonly list: Street[];
  /** By settlement and folded name; the Russian and the former names lead to a street as well. */
  private readonly byName = new Map<string, Street[]>();

  constructor(
    extract: Extract,
    box: Box,
    private readonly settlements: Settlements,
  ) {
    this.list = joinWays(extract, box, settlements);
    for (const street of this.list) this.index(street);
  }

  /** The street of an address, made here when no way bears its name. */
  ofAddress(name: string, position: Position): Street {
    const settlement = this.settlements.nearestTo(position);
    const exact = this.byName.get(nameKey(settlement, fold(name)));
    // "Шевченка" for "вулиця Шевченка" will do as long as there is no "провулок Шевченка".
    const loose = this.byName.get(nameKey(settlement, withoutKind(name), '~')) ?? [];
    const named = exact ?? (new Set(loose.map(street => street.tags.name)).size === 1 ? loose : []);
    const [nearest] = named.toSorted((a, b) => gapM(a, [position]) - gapM(b, [position]));
    if (nearest) return nearest;

    const street = {
      settlement,
      tags: { name, highway: 'residential' },
      points: [position],
      lengthM: 0,
      houses: [],
    };
    this.list.push(street);
    this.index(street);
    return street;
  }

  private index(street: Street): void {
    const names = [street.tags.name, ...otherNamesOf(street.tags)];
    const keys = names.flatMap(name => [
      nameKey(street.settlement, fold(name)),
      nameKey(street.settlement, withoutKind(name), '~'),
    ]);
    for (const key of new Set(keys)) this.byName.set(key, [...(this.byName.get(key) ?? []), street]);
  }
}

function joinWays({ ways }: Extract, box: Box, settlements: Settlements): Street[] {
  const byName = new Map<string, Street[]>();
  for (let way = 0; way < ways.count; way++) {
    const name = ways.tag(way, 'name');
    if (!name || !SEARCHED.has(ways.tag(way, 'highway') ?? '')) continue;
    const points = ways.line(way).filter(point => inBox(point, box));
    if (points.length === 0) continue;

    const settlement = settlements.nearestTo(points[points.length >> 1]);
    const key = nameKey(settlement, fold(name));
    const street = { settlement, tags: ways.tags(way), points, lengthM: lengthOfM(points), houses: [] };
    const same = byName.get(key) ?? [];
    const near = same.filter(other => gapM(other, [points[0], points[points.length - 1]]) < SAME_STREET_M);
    const far = same.filter(other => !near.includes(other));
    byName.set(key, [...far, [...near, street].reduce(join)]);
  }
  return [...byName.values()].flat();
}

function join(a: Street, b: Street): Street {
  // Some names may stand on one of the ways only.
  const tags = { ...b.tags, ...a.tags };
  return { ...a, tags, points: [...a.points, ...b.points], lengthM: a.lengthM + b.lengthM };
}

/** Names a street within its settlement; "Шевченка проспект" and "проспект Шевченка" are the same. */
function nameKey(settlement: Settlement | null, words: string[], mark = ''): string {
  return [mark, ...(settlement?.position ?? []), ...words.toSorted()].join(' ');
}

function withoutKind(name: string): string[] {
  return fold(name).filter(word => !STOPWORDS.has(word));
}

function gapM(street: Street, points: Position[]): number {
  let gap = Infinity;
  for (const point of points) for (const other of street.points) gap = Math.min(gap, distanceM(point, other));
  return gap;
}

function lengthOfM(points: Position[]): number {
  return points.reduce((sum, point, i) => (i > 0 ? sum + distanceM(points[i - 1], point) : 0), 0);
}
