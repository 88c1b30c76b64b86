import { type NearWords, nearWords, typoBudget } from './nearWords';
import type { QueryToken } from './query';
import type { Range, Settlements } from './settlementLookup';
import { asInUkrainian, formsOf } from './wordForms';
import type { WordTable } from './wordTable';

const MAX_MATCHES = 3000;

/** The entities that bear a word, and through settlements what lies in those. */
interface Reach {
  ids: Uint32Array;
  ranges: Range[];
}

/** Where a word of a query leads. */
export interface Lookup {
  /** What the word reaches as typed, in another form, with one typo at most, and with two. */
  reaches: Reach[];
  /** The words of the table that are other forms of it, and those that resemble it. */
  forms: NearWords;
  near: NearWords[];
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
  /** Matched words that stand there in another form. */
  inflected: number;
  /** Matched words that needed a typo. */
  typo: number;
  /** Matched words that needed two typos. */
  twoTypos: number;
}

export function lookUp(words: WordTable, settlements: Settlements, token: QueryToken): Lookup {
  const asTyped = token.prefix ? words.beginningWith(token.text) : words.exactly(token.text);
  const spellings = [token.text];
  let forms = inflected(words, token, formsOf(token.text));
  if (asTyped.from === asTyped.to && forms.words.length === 0) {
    const other = asInUkrainian(token.text);
    if (other !== token.text) {
      spellings.push(other);
      forms = inflected(words, token, [other, ...formsOf(other)]);
    }
  }
  const near = Array.from({ length: typoBudget(token) }, (_, i) =>
    joined(spellings.map(text => nearWords(words, { ...token, text }, i + 1))),
  );
  const reaches = [[asTyped], forms.spans, ...near.map(({ spans }) => spans)].map((spans): Reach => {
    const ids = words.entitiesOf(spans);
    return { ids, ranges: settlements.childrenOf(ids) };
  });
  const costOf = ({ ids, ranges }: Reach) =>
    ranges.reduce((sum, { from, to }) => sum + to - from, ids.length);
  return { reaches, forms, near, cost: reaches.reduce((sum, reach) => sum + costOf(reach), 0) };
}

/** Whoever types the first letters has not come to the ending yet. */
const MIN_FORM = 5;

/** Those forms of a word that the table has. */
function inflected(words: WordTable, { text, prefix }: QueryToken, forms: string[]): NearWords {
  const isWhole = !/\d/.test(text) && (!prefix || text.length >= MIN_FORM);
  const found = isWhole ? forms.filter(form => words.has(form)) : [];
  return { spans: found.map(form => words.exactly(form)), words: found, starts: [] };
}

function joined(near: NearWords[]): NearWords {
  if (near.length === 1) return near[0];
  return {
    spans: near.flatMap(({ spans }) => spans),
    words: near.flatMap(({ words }) => words),
    starts: near.flatMap(({ starts }) => starts),
  };
}

/**
 * The entities that fit every lookup, at most MAX_MATCHES. Streets in the `local` ranges are tried first: there
 * are more Shevchenko streets in the country than a search can weigh, and the driver means the one around the corner.
 */
export function matchAll(lookups: Lookup[], local: Range[]): Match[] {
  if (lookups.some(({ cost }) => cost === 0)) return [];
  const rarest = lookups.reduce((a, b) => (b.cost < a.cost ? b : a));
  const matches = new Map<number, Match>();
  for (const id of candidates(rarest, rarest.cost > MAX_MATCHES ? local : [])) {
    const match = matchOne(id, lookups);
    if (match) matches.set(id, match);
    if (matches.size === MAX_MATCHES) break;
  }
  return [...matches.values()];
}

/** Everything that a lookup leads to, some of it more than once. */
function* candidates({ reaches }: Lookup, local: Range[]): Generator<number> {
  for (const { ids } of reaches) {
    for (const { from, to } of local) {
      for (let i = lowerBound(ids, from); ids[i] < to; i++) yield ids[i];
    }
  }
  for (const { ids } of reaches) yield* ids;
  for (const { from, to } of reaches.flatMap(({ ranges }) => ranges)) {
    for (let id = from; id < to; id++) yield id;
  }
}

function matchOne(id: number, lookups: Lookup[]): Match | null {
  const match = { id, direct: 0, via: 0, inflected: 0, typo: 0, twoTypos: 0 };
  for (let k = 0; k < lookups.length; k++) {
    const { reaches } = lookups[k];
    const bit = 1 << k;
    const way = reaches.findIndex(({ ids, ranges }) => isListed(ids, id) || isInRanges(ranges, id));
    if (way < 0) return null;
    if (isListed(reaches[way].ids, id)) match.direct |= bit;
    else match.via |= bit;
    if (way === 1) match.inflected |= bit;
    if (way > 1) match.typo |= bit;
    if (way > 2) match.twoTypos |= bit;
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
