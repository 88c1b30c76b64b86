import { type NearWords, nearWords, typoBudget } from './nearWords';
import type { QueryToken } from './query';
import type { Range, Settlements } from './settlements';
import type { WordTable } from './wordTable';

const MAX_MATCHES = 3000;

/** Where a word of a query leads: to what bears it, and through settlements to what lies in them. */
export interface Lookup {
  ids: Uint32Array;
  ranges: Range[];
  /** The same with typos. */
  nearIds: Uint32Array;
  nearRanges: Range[];
  near: NearWords;
  /** How many entities that are. */
  cost: number;
}

/** An entity that fits all words of a query; each word has one bit. */
export interface Match {
  id: number;
  /** Words of its own names. */
  direct: number;
  /** Words that name its settlement. */
  via: number;
  /** Those of either kind that needed a typo. */
  typo: number;
}

export function lookUp(words: WordTable, settlements: Settlements, token: QueryToken): Lookup {
  const ids = words.entitiesOf([token.prefix ? words.beginningWith(token.text) : words.exactly(token.text)]);
  const near = nearWords(words, token, typoBudget(token));
  const nearIds = words.entitiesOf(near.spans);
  const ranges = settlements.childrenOf(ids);
  const nearRanges = settlements.childrenOf(nearIds);
  const inRanges = [...ranges, ...nearRanges].reduce((sum, { from, to }) => sum + to - from, 0);
  return { ids, ranges, nearIds, nearRanges, near, cost: ids.length + nearIds.length + inRanges };
}

/**
 * The entities that fit every lookup, at most MAX_MATCHES. Streets in the `local` ranges are tried first: there
 * are more Shevchenko streets in the country than a search can weigh, and the driver means the one around the corner.
 */
export function matchAll(lookups: Lookup[], local: Range[]): Match[] {
  if (lookups.some(({ cost }) => cost === 0)) return [];
  const rarest = lookups.reduce((a, b) => (b.cost < a.cost ? b : a));
  const matches = new Map<number, Match>();
  for (const id of candidates(rarest, rarest.ids.length > MAX_MATCHES ? local : [])) {
    const match = matchOne(id, lookups);
    if (match) matches.set(id, match);
    if (matches.size === MAX_MATCHES) break;
  }
  return [...matches.values()];
}

/** Everything that a lookup leads to, some of it more than once. */
function* candidates({ ids, nearIds, ranges, nearRanges }: Lookup, local: Range[]): Generator<number> {
  for (const { from, to } of local) {
    for (let i = lowerBound(ids, from); ids[i] < to; i++) yield ids[i];
  }
  yield* ids;
  yield* nearIds;
  for (const { from, to } of [...ranges, ...nearRanges]) {
    for (let id = from; id < to; id++) yield id;
  }
}

function matchOne(id: number, lookups: Lookup[]): Match | null {
  const match = { id, direct: 0, via: 0, typo: 0 };
  for (let k = 0; k < lookups.length; k++) {
    const { ids, ranges, nearIds, nearRanges } = lookups[k];
    const bit = 1 << k;
    if (isListed(ids, id)) {
      match.direct |= bit;
    } else if (isInRanges(ranges, id)) {
      match.via |= bit;
    } else if (isListed(nearIds, id)) {
      match.direct |= bit;
      match.typo |= bit;
    } else if (isInRanges(nearRanges, id)) {
      match.via |= bit;
      match.typo |= bit;
    } else {
      return null;
    }
  }
  // A street is no find when only its settlement was named.
  return match.direct ? match : null;
}

function isListed(ids: Uint32Array, id: number): boolean {
  return ids[lowerBound(ids, id)] === id;
}

function isInRanges(ranges: Range[], id: number): boolean {
  let low = 0;
  let high = ranges.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ranges[middle].to <= id) low = middle + 1;
    else high = middle;
  }
  return low < ranges.length && ranges[low].from <= id;
}

function lowerBound(ids: Uint32Array, id: number): number {
  let low = 0;
  let high = ids.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ids[middle] < id) low = middle + 1;
    else high = middle;
  }
  return low;
}
