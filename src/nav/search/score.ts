import { STOPWORDS } from './fold';
import type { Fit, Lookup } from './match';
import { asksForKind } from './placeKinds';
import type { QueryToken } from './query';
import type { Entity, SearchFile } from './searchFile';
import { EntityKind, NONE } from './searchFormat';
import { streetKind } from './streetKinds';

/** What a query says, beside the bits of a fit: the words that must fit, and all of them. */
export interface ScoredQuery {
  required: QueryToken[];
  tokens: QueryToken[];
  /** Other forms of its words, what else they may mean by a typo, and the beginnings of such words. */
  alike: ReadonlySet<string>;
  alikeStarts: string[];
  /** The other forms of each word that must fit. */
  forms: string[][];
  /** Kinds of streets that it names. */
  kinds: string[];
  initials: string[];
}

export function scoredQuery(tokens: QueryToken[], required: QueryToken[], lookups: Lookup[]): ScoredQuery {
  const alike = lookups.flatMap(({ forms, near }) => [forms, ...near]);
  return {
    required,
    tokens,
    alike: new Set(alike.flatMap(({ words }) => words)),
    alikeStarts: alike.flatMap(({ starts }) => starts),
    forms: lookups.map(({ forms }) => forms.words),
    kinds: tokens.flatMap(({ text, optional }) => (optional && streetKind(text)) || []),
    initials: tokens.flatMap(({ text, initial }) => (initial ? text : [])),
  };
}

/** For a word in another form than on the map: nearly as good as the word itself. */
const INFLECTED = 8;
/** For the kind of street that was asked for: there may be a lane of the same name. */
const SAME_KIND = 6;
/** For a name that begins with an initial before the surname. */
const SAME_INITIAL = 3;
/** What a word loses for a second typo. */
const SECOND_TYPO = 2;

/** Points by the fit alone: with those for its kind they tell whose names are worth reading. */
export function fitScore({ direct, via, typo, twoTypos }: Fit): number {
  return (
    8 * bitCount(direct & ~typo) +
    5 * bitCount(via & ~typo) +
    3 * bitCount(direct & typo) +
    2 * bitCount(via & typo) -
    SECOND_TYPO * bitCount(twoTypos)
  );
}

const NO_WORDS: string[] = [];

/** Points for how well an entity's names fit the words of a query. Hundreds are read for each letter typed. */
export function score(file: SearchFile, entity: Entity, fit: Fit, query: ScoredQuery): number {
  const { required, kinds, initials } = query;
  const words = file.wordsOf(entity.nameAt);
  const wordsEn = entity.nameEnAt === NONE ? NO_WORDS : file.wordsOf(entity.nameEnAt);
  const isAnswer = entity.kind === EntityKind.poi && isAskedFor(file.string(entity.tagAt), fit, required);
  let points = kindScore(entity);
  // Who types "Одеська" wants that street, and not the large city that it resembles.
  if (entity.kind === EntityKind.place && fit.typo & fit.direct) points /= 2;
  for (let k = 0; k < required.length; k++) {
    const { text, prefix } = required[k];
    const bit = 1 << k;
    if (fit.twoTypos & bit) points -= SECOND_TYPO;
    if (fit.via & bit) points += fit.typo & bit ? 2 : 5;
    else if (fit.typo & bit) points += 3;
    else if (fit.inflected & bit) points += INFLECTED;
    else if (isAnswer || words.includes(text) || wordsEn.includes(text)) points += 10;
    else if (prefix && (anyStartsWith(words, text) || anyStartsWith(wordsEn, text))) points += 7;
    else if (query.forms[k].some(form => words.includes(form) || wordsEn.includes(form))) points += INFLECTED;
    // It is listed under a word that stands in none of its names.
    else points += 6;
  }
  let isInitialed = false;
  let isOfKind = false;
  let extra = 0;
  for (const word of words) {
    if (kinds.length > 0 && kinds.includes(streetKind(word) ?? '')) isOfKind = true;
    if (startsWithAny(word, initials)) isInitialed = true;
    else if (!STOPWORDS.has(word) && !isCovered(word, query)) extra++;
  }
  if (isOfKind) points += SAME_KIND;
  if (isInitialed) points += SAME_INITIAL;
  return points + (isAnswer || extra === 0 ? 6 : -0.5 * extra);
}

/** Who asks for a pharmacy wants the nearest, whether or not its name tells what it is. */
function isAskedFor(tag: string, fit: Fit, required: QueryToken[]): boolean {
  const named = required.filter((_, k) => fit.direct & (1 << k));
  return asksForKind(
    tag,
    named.map(({ text }) => text),
  );
}

function isCovered(word: string, { tokens, alike, alikeStarts }: ScoredQuery): boolean {
  for (const { text, prefix } of tokens) {
    if (word === text || (prefix && word.startsWith(text))) return true;
  }
  return alike.has(word) || startsWithAny(word, alikeStarts);
}

function anyStartsWith(words: string[], start: string): boolean {
  for (const word of words) if (word.startsWith(start)) return true;
  return false;
}

function startsWithAny(word: string, starts: string[]): boolean {
  for (const start of starts) if (word.startsWith(start)) return true;
  return false;
}

/** Cities 28, the smallest settlements 4, streets 6 to 10, anything else 3. */
export function kindScore({ kind, rank }: Entity): number {
  if (kind === EntityKind.place) return 4 + (24 * rank) / 65535;
  return kind === EntityKind.street ? 6 + (4 * Math.min(rank, 30000)) / 30000 : 3;
}

function bitCount(bits: number): number {
  let count = 0;
  for (let rest = bits; rest; rest &= rest - 1) count++;
  return count;
}
