import type { LatLon } from '../geo/frame';
import { haversineM } from '../geo/geodesy';
import { once } from './answerCache';
import type { Entrances } from './entrances';
import { foldHouse } from './fold';
import { type Fit, type Lookup, lookUp, type Matches, matchAll } from './match';
import {
  houseKey,
  parseQuery,
  type QueryToken,
  reread,
  splitEntrance,
  tidyApostrophes,
  tidyNumbers,
  withCutWords,
  withoutGivenNames,
} from './query';
import {
  addressKey,
  addressResult,
  distancePenalty,
  entityKey,
  entityResult,
  type House,
  type SearchResult,
} from './results';
import { fitScore, kindScore, score, scoredQuery } from './score';
import { ADDRESS_NUMBERS, type Entity, type SearchFile } from './searchFile';
import { degreesOf, EntityKind } from './searchFormat';
import type { Range, Settlements } from './settlementLookup';
import type { Steps } from './steps';
import { WordTable } from './wordTable';

export interface SearchOptions {
  /** Where the driver is: what lies nearer comes first. */
  near?: LatLon | null;
  limit?: number;
}

const DEFAULT_LIMIT = 20;
const MAX_TOKENS = 8;
const MAX_SCORED = 250;
/** Fewer with a house number, since the houses of each are read. */
const MAX_SCORED_WITH_HOUSE = 60;
const MAX_HOUSES = 5;
const EXACT_HOUSE_BONUS = 12;
/** For 12/1 when 12к1 was asked for, or the other way round: towns write the same house either way. */
const SAME_HOUSE_BONUS = 11;
const HOUSE_BEGUN_BONUS = 5;
/** For 12 when 12а or 12/3 was asked for, which the map lacks: it stands beside them. */
const BESIDE_BONUS = 2;
/** A street whose house was asked for stands behind its houses. */
const STREET_BEHIND_HOUSES = 4;
/** What only resembles the words loses this where something bears them, be it as a former name. */
const RESEMBLES = 5;
/** Finds that read the same and houses of the same number are one within this distance. */
const REPEAT_M = 150;
/** Streets of settlements that reach to within this distance of the driver are never left out. */
const LOCAL_M = 10_000;

const MAX_LOOKUPS = 16;
/** So many names are read at a step. */
const SCORED_AT_ONCE = 50;

/** The weight of what can't have the wanted house. */
const NO_HOUSE = -Infinity;

/** What the runs of one search share. */
interface Surroundings {
  /** The streets of the settlements around. */
  local: Range[];
  /** Where each word leads that must match. */
  lookups: ReadonlyMap<QueryToken, Lookup>;
  /** What a place loses for lying far away. */
  penaltyOf(place: LatLon): number;
}

/** An entity, or one of its houses. */
interface Find {
  entity: Entity;
  house: House | null;
  score: number;
}

interface FoundHouse extends House {
  folded: string;
  bonus: number;
}

/** Finds settlements, streets, places and addresses by what a driver types. */
export class TextSearch {
  private readonly words = once(() => new WordTable(this.file));
  /** What the words typed last led to: with the next letter most of them come again. The latest is at the end. */
  private readonly lookups = new Map<string, Lookup>();
  /** Nobody rehearses any more once the driver types. */
  private isUsed = false;

  constructor(
    private readonly file: SearchFile,
    private readonly settlements: Settlements,
    private readonly entrances: Entrances,
  ) {}

  /** Does in short steps what the first search would otherwise wait for. */
  *getReady(): Steps {
    this.words();
    yield;
    yield* this.settlements.readAhead();
    yield* this.file.readAhead();
    yield* this.rehearse();
  }

  /**
   * The first searches take ten times as long as later ones, until the engine has compiled them. So words are looked
   * for that nobody has asked for: first those that resemble the fewest others, which takes the least.
   */
  private *rehearse(): Steps {
    // These lead nowhere, which takes all rules for reading them.
    for (const text of ['ж', 'ж 1']) yield* this.answer(text);
    const words = this.words();
    const near = this.file.entity(0);
    const initials = Array.from('abcdefghijklmnopqrstuvwxyz', letter => words.beginningWith(letter));
    const sizeOf = ({ from, to }: Range) => to - from;
    for (const { from, to } of initials.sort((a, b) => sizeOf(a) - sizeOf(b))) {
      if (this.isUsed) return;
      if (from === to) continue;
      yield* this.answer(words.spell((from + to) >> 1), { near });
    }
  }

  /** The best finds first, at the end of short steps. */
  *search(text: string, options: SearchOptions = {}): Steps<SearchResult[]> {
    this.isUsed = true;
    return yield* this.answer(text, options);
  }

  private *answer(text: string, options: SearchOptions = {}): Steps<SearchResult[]> {
    const typed = tidyApostrophes(text);
    const readings = [
      () => typed,
      () => reread(typed),
      // Takes the last word for finished: it may be short and misspelt.
      () => `${reread(typed)} `,
      () => withCutWords(reread(typed), word => this.words().has(word)),
    ];
    const found = yield* this.findFirst(readings, options);
    if (withoutGivenNames(typed) === typed || found.some(({ kind }) => kind !== 'poi')) return found;
    // A park may bear a first name that the street of the same person lacks.
    const unnamed = yield* this.findFirst(
      readings.map(reading => () => withoutGivenNames(reading())),
      options,
    );
    const known = new Set(found.map(({ key }) => key));
    return [...found, ...unnamed.filter(({ key }) => !known.has(key))].slice(
      0,
      options.limit ?? DEFAULT_LIMIT,
    );
  }

  /** What the first reading finds that finds anything. */
  private *findFirst(readings: (() => string)[], options: SearchOptions): Steps<SearchResult[]> {
    const read = new Set<string>();
    for (const reading of readings) {
      const text = reading();
      if (read.has(text)) continue;
      read.add(text);
      const found = yield* this.find(text, options);
      if (found.length > 0) return found;
    }
    return [];
  }

  private *find(text: string, { near = null, limit = DEFAULT_LIMIT }: SearchOptions): Steps<SearchResult[]> {
    const { rest, entrance } = splitEntrance(tidyNumbers(text));
    const { tokens: typed, house } = parseQuery(rest);
    const tokens = typed.slice(0, MAX_TOKENS);
    const local = near ? this.settlements.childrenOf(this.settlements.withHousesNear(near, LOCAL_M)) : [];
    yield;
    const lookups = new Map<QueryToken, Lookup>();
    for (const token of tokens) {
      if (token.optional) continue;
      lookups.set(token, this.lookUp(token));
      yield;
    }
    const surroundings = { local, lookups, penaltyOf: distancePenalty(near) };
    const withoutHouse = tokens.filter(token => !token.house);
    const finds = [
      ...(house ? yield* this.run(withoutHouse, house, surroundings) : []),
      // The number may also be part of a name, as in "10 Квітня".
      ...(yield* this.run(tokens, null, surroundings)),
    ];
    finds.sort(
      (a, b) =>
        b.score - a.score || compare(this.nameOf(a), this.nameOf(b)) || (keyOf(a) < keyOf(b) ? -1 : 1),
    );
    if (!house || !entrance) return this.results(finds, limit);
    return withEntrances(this.results(finds, finds.length), house, entrance).slice(0, limit);
  }

  private nameOf({ entity }: Find): string {
    return this.file.string(entity.nameAt);
  }

  /** The first finds in full, without those that read like an earlier one and lie beside it. */
  private results(finds: Find[], limit: number): SearchResult[] {
    const known = new Set<string>();
    const kept = new Map<string, SearchResult[]>();
    const results: SearchResult[] = [];
    for (const find of finds) {
      if (results.length === limit) break;
      const key = keyOf(find);
      // The better of two came first.
      if (known.has(key)) continue;
      known.add(key);
      const { entity, house, score } = find;
      const result = house
        ? addressResult(this.file, this.entrances, entity, house, score)
        : entityResult(this.file, entity, score);
      const { kind, name, settlement } = result;
      const reading = [kind, name, result.house, settlement?.name].join('\n');
      const same = kept.get(reading) ?? [];
      if (same.some(other => haversineM(other, result) < REPEAT_M)) continue;
      kept.set(reading, [...same, result]);
      results.push(result);
    }
    return results;
  }

  private lookUp(token: QueryToken): Lookup {
    const key = `${token.text}${token.prefix ? '…' : ''}`;
    const lookup = this.lookups.get(key) ?? lookUp(this.words(), this.settlements, token);
    this.lookups.delete(key);
    this.lookups.set(key, lookup);
    if (this.lookups.size > MAX_LOOKUPS) this.lookups.delete(this.lookups.keys().next().value!);
    return lookup;
  }

  /** Finds what fits the words, and of each street only the wanted house when there is one. */
  private *run(
    tokens: QueryToken[],
    house: string | null,
    { local, lookups, penaltyOf }: Surroundings,
  ): Steps<Find[]> {
    const required = tokens.filter(token => lookups.has(token));
    if (required.length === 0) return [];
    const fitting = required.map(token => lookups.get(token)!);
    const matches = matchAll(fitting, local);
    yield;
    const weights = this.weigh(matches, house !== null, penaltyOf);
    yield;
    const isWellTyped = matches.fits.some(({ typo }) => typo === 0);
    const query = scoredQuery(tokens, required, fitting);
    const finds: Find[] = [];
    const places = heaviest(weights, house ? MAX_SCORED_WITH_HOUSE : MAX_SCORED);
    for (let p = 0; p < places.length; p++) {
      if (p % SCORED_AT_ONCE === SCORED_AT_ONCE - 1) yield;
      const fit = matches.fits[places[p]];
      const entity = this.file.entity(matches.ids[places[p]]);
      const points = score(this.file, entity, fit, query) - (isWellTyped && fit.typo ? RESEMBLES : 0);
      const there = points - penaltyOf(entity);
      if (!house) {
        finds.push({ entity, house: null, score: there });
        continue;
      }
      // The way to the house counts, which may stand at the other end of a long street.
      for (const found of this.housesOf(entity, house)) {
        finds.push({ entity, house: found, score: points + found.bonus - penaltyOf(found) });
      }
      if (entity.kind === EntityKind.street) {
        finds.push({ entity, house: null, score: there - STREET_BEHIND_HOUSES });
      }
    }
    return finds;
  }

  /** Tells in the order of the matches whose names are worth reading. */
  private weigh(
    { ids, fits }: Matches,
    needsHouse: boolean,
    penaltyOf: (place: LatLon) => number,
  ): Float64Array {
    const weights = new Float64Array(ids.length);
    let last: Fit | null = null;
    let lastScore = 0;
    for (let i = 0; i < ids.length; i++) {
      // Most fit like the one before.
      if (fits[i] !== last) {
        last = fits[i];
        lastScore = fitScore(last);
      }
      const entity = this.file.entity(ids[i]);
      const isOut = needsHouse && !mayHaveHouse(entity);
      weights[i] = isOut ? NO_HOUSE : lastScore + kindScore(entity) - penaltyOf(entity);
    }
    return weights;
  }

  /** The houses of the wanted number, and then those whose number only begins with it. */
  private housesOf(owner: Entity, wanted: string): FoundHouse[] {
    const houses: FoundHouse[] = [];
    const records = this.file.addresses(owner);
    for (let i = 0; i < owner.naddr; i++) {
      const [houseAt, lat, lon] = records.subarray(i * ADDRESS_NUMBERS, (i + 1) * ADDRESS_NUMBERS);
      const folded = this.file.houseOf(houseAt >>> 0);
      const bonus = houseBonus(folded, wanted);
      if (bonus === 0) continue;
      const found = {
        index: owner.addr + i,
        house: this.file.string(houseAt >>> 0),
        lat: degreesOf(lat),
        lon: degreesOf(lon),
        folded,
        bonus,
      };
      const same = houses.findIndex(other => other.folded === folded && haversineM(other, found) < REPEAT_M);
      if (same < 0) houses.push(found);
      // A building and its shop may both bear the number: the record with the doors leads to them.
      else if (!this.hasEntrances(houses[same]) && this.hasEntrances(found)) houses[same] = found;
    }
    const known = houses.filter(({ bonus }) => bonus > BESIDE_BONUS);
    return (known.length > 0 ? known : houses).sort((a, b) => b.bonus - a.bonus).slice(0, MAX_HOUSES);
  }

  private hasEntrances({ index }: House): boolean {
    return this.entrances.of(index).length > 0;
  }
}

/** What the result will bear. */
function keyOf({ entity, house }: Find): string {
  return house ? addressKey(house) : entityKey(entity);
}

function houseBonus(house: string, wanted: string): number {
  if (house === wanted) return EXACT_HOUSE_BONUS;
  if (withSlash(house) === withSlash(wanted)) return SAME_HOUSE_BONUS;
  if (house.startsWith(wanted)) return HOUSE_BEGUN_BONUS;
  return house && wanted.startsWith(house) && !/\d/.test(wanted[house.length]) ? BESIDE_BONUS : 0;
}

function withSlash(house: string): string {
  return house.replace(/(\d[a-z]?)k(?=\d)/, '$1/');
}

function mayHaveHouse({ naddr, kind }: Entity): boolean {
  return naddr > 0 || kind === EntityKind.street;
}

const { compare } = new Intl.Collator();

/** Where the largest weights stand, in order; of equal ones the first. */
function heaviest(weights: Float64Array, count: number): number[] {
  const sorted = weights.toSorted();
  const least = sorted[Math.max(0, sorted.length - count)];
  let room = count;
  for (let i = sorted.length - 1; sorted[i] > least; i--) room--;
  const places: number[] = [];
  for (let i = 0; i < weights.length; i++) {
    if (weights[i] > least || (weights[i] === least && least !== NO_HOUSE && room-- > 0)) places.push(i);
  }
  return places;
}

/** Puts the wanted entrance of the best fitting address before that address. */
function withEntrances(results: SearchResult[], house: string, entrance: string): SearchResult[] {
  const at = results.findIndex(result => result.kind === 'address' && houseKey(result.house!) === house);
  if (at < 0) return results;
  const address = results[at];
  const wanted = address.entrances
    .filter(({ ref }) => foldHouse(ref) === entrance)
    .map(({ ref, lat, lon }, i) => {
      const key = `${address.key}e${i}`;
      return { ...address, key, entrance: ref, entrances: [], lat, lon };
    });
  return results.toSpliced(at, 0, ...wanted);
}
