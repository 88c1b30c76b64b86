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

/** How an entity fits the words of a query, of which each has one bit. Entities that fit alike share it. */
export interface Fit {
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

/** Entities in the order in which they were found, and how each fits. */
export interface Matches {
  ids: number[];
  /** Beside the ids. */
  fits: Fit[];
}

/**
 * The entities that fit every lookup, at most MAX_MATCHES. Streets in the `local` ranges are tried first:
 * there are more Shevchenko streets in the country than a search can weigh, and the driver means the one around the
 * corner.
 */
export function matchAll(lookups: Lookup[], local: Range[]): Matches {
  const matches: Matches = { ids: [], fits: [] };
  if (lookups.some(({ cost }) => cost === 0)) return matches;
  const rarest = lookups.reduce((a, b) => (b.cost < a.cost ? b : a));
  const known = new Set<number>();
  const fits = new Map<number, Fit>();
  /** `reach`: the one of the rarest lookup that lists the entity, or NOWHERE. Answers whether there are enough. */
  const take = (id: number, reach: number): boolean => {
    if (known.has(id)) return false;
    let ways = 0;
    for (const lookup of lookups) {
      const way = wayTo(id, lookup.reaches, lookup === rarest ? reach : NOWHERE);
      if (way === NOWHERE) return false;
      ways = ways * WAYS + way;
    }
    let fit = fits.get(ways);
    if (!fit) {
      fit = fitOf(ways, lookups.length);
      fits.set(ways, fit);
    }
    // A street is no find when only its settlement was named.
    if (!fit.direct) return false;
    known.add(id);
    matches.ids.push(id);
    matches.fits.push(fit);
    return matches.ids.length === MAX_MATCHES;
  };

  const { reaches, cost } = rarest;
  for (let reach = 0; cost > MAX_MATCHES && reach < reaches.length; reach++) {
    const { ids } = reaches[reach];
    for (const { from, to } of local) {
      for (let i = lowerBound(ids, from); ids[i] < to; i++) if (take(ids[i], reach)) return matches;
    }
  }
  for (let reach = 0; reach < reaches.length; reach++) {
    for (const id of reaches[reach].ids) if (take(id, reach)) return matches;
  }
  // One word alone names a street or its settlement.
  for (const { from, to } of lookups.length > 1 ? reaches.flatMap(({ ranges }) => ranges) : []) {
    for (let id = from; id < to; id++) if (take(id, NOWHERE)) return matches;
  }
  return matches;
}

/** A lookup has four reaches, and each leads to an entity by its own names or by its settlement. */
const WAYS = 8;
const NOWHERE = -1;

/** Twice the number of the first reach that leads to an entity, and one more where that names its settlement. */
function wayTo(id: number, reaches: Reach[], listedIn: number): number {
  for (let reach = 0; reach < reaches.length; reach++) {
    // Whatever an earlier reach lists has been tried before.
    const isDirect = listedIn === NOWHERE ? isListed(reaches[reach].ids, id) : reach === listedIn;
    if (isDirect) return 2 * reach;
    if (isInRanges(reaches[reach].ranges, id)) return 2 * reach + 1;
  }
  return NOWHERE;
}

function fitOf(ways: number, words: number): Fit {
  const fit = { direct: 0, via: 0, inflected: 0, typo: 0, twoTypos: 0 };
  let left = ways;
  for (let bit = 1 << (words - 1); bit > 0; bit >>= 1) {
    const way = left % WAYS;
    const reach = way >> 1;
    if (way % 2 === 0) fit.direct |= bit;
    else fit.via |= bit;
    if (reach === 1) fit.inflected |= bit;
    if (reach > 1) fit.typo |= bit;
    if (reach > 2) fit.twoTypos |= bit;
    left = (left - way) / WAYS;
  }
  return fit;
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
