import { STOPWORDS } from './fold';
import type { Fit, Lookup } from './match';
import type { NearWords } from './nearWords';
import { asksForKind } from './placeKinds';
import type { QueryToken } from './query';
import type { Entity, SearchFile } from './searchFile';
import { EntityKind, NONE } from './searchFormat';
import { streetKind } from './streetKinds';

/** What a query says, beside the bits of a fit: the words that must fit, with their typos, and all of them. */
export interface ScoredQuery {
  required: QueryToken[];
  near: NearWords[];
  tokens: QueryToken[];
  /** The other forms of each word that must fit. */
  forms: string[][];
  /** Kinds of streets that it names. */
  kinds: string[];
  initials: string[];
}

export function scoredQuery(tokens: QueryToken[], required: QueryToken[], lookups: Lookup[]): ScoredQuery {
  return {
    required,
    tokens,
    near: lookups.flatMap(({ forms, near }) => [forms, ...near]),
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

/** Points for how well an entity's names fit the words of a query. */
export function score(file: SearchFile, entity: Entity, fit: Fit, query: ScoredQuery): number {
  const localWords = file.wordsOf(entity.nameAt);
  const words = entity.nameEnAt === NONE ? localWords : [...localWords, ...file.wordsOf(entity.nameEnAt)];
  const named = () => query.required.filter((_, k) => fit.direct & (1 << k)).map(({ text }) => text);
  // Who asks for a pharmacy wants the nearest, whether or not its name tells what it is.
  const isAnswer = entity.kind === EntityKind.poi && asksForKind(file.string(entity.tagAt), named());
  let points = kindScore(entity);
  // Who types "Одеська" wants that street, and not the large city that it resembles.
  if (entity.kind === EntityKind.place && fit.typo & fit.direct) points /= 2;
  query.required.forEach((token, k) => {
    const bit = 1 << k;
    if (fit.twoTypos & bit) points -= SECOND_TYPO;
    if (fit.via & bit) points += fit.typo & bit ? 2 : 5;
    else if (fit.typo & bit) points += 3;
    else if (fit.inflected & bit) points += INFLECTED;
    else if (isAnswer || words.includes(token.text)) points += 10;
    else if (token.prefix && words.some(word => word.startsWith(token.text))) points += 7;
    else if (query.forms[k].some(form => words.includes(form))) points += INFLECTED;
    // It is listed under a word that stands in none of its names.
    else points += 6;
  });
  const { kinds, initials } = query;
  if (kinds.length > 0 && localWords.some(word => kinds.includes(streetKind(word) ?? ''))) {
    points += SAME_KIND;
  }
  const initialed = initials.length > 0 ? localWords.filter(word => startsWithAny(word, initials)) : [];
  if (initialed.length > 0) points += SAME_INITIAL;
  const extra = localWords.filter(
    word => !STOPWORDS.has(word) && !isCovered(word, query) && !initialed.includes(word),
  ).length;
  return points + (isAnswer || extra === 0 ? 6 : -0.5 * extra);
}

function isCovered(word: string, { tokens, near }: ScoredQuery): boolean {
  return (
    tokens.some(({ text, prefix }) => word === text || (prefix && word.startsWith(text))) ||
    near.some(({ words, starts }) => words.includes(word) || startsWithAny(word, starts))
  );
}

function startsWithAny(word: string, starts: string[]): boolean {
  return starts.some(start => word.startsWith(start));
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
