import type { LatLon } from '../geo/frame';
import { haversineM } from '../geo/geodesy';
import { once } from './answerCache';
import type { Entrances } from './entrances';
import { foldHouse } from './fold';
import { type Lookup, lookUp, matchAll } from './match';
import {
  houseKey,
  parseQuery,
  type QueryToken,
  reread,
  splitEntrance,
  tidyApostrophes,
  tidyNumbers,
  withoutGivenNames,
} from './query';
import { addressResult, distancePenalty, entityResult, type House, type SearchResult } from './results';
import { coarseScore, score, scoredQuery } from './score';
import { ADDRESS_NUMBERS, type Entity, type SearchFile } from './searchFile';
import { degreesOf, EntityKind } from './searchFormat';
import type { Range, Settlements } from './settlementLookup';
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
/** A street whose house was asked for stands behind its houses. */
const STREET_BEHIND_HOUSES = 4;
/** What only resembles the words loses this where something bears them, be it as a former name. */
const RESEMBLES = 5;
/** Finds that read the same and houses of the same number are one within this distance. */
const REPEAT_M = 150;
/** Streets of settlements that reach to within this distance of the driver are never left out. */
const LOCAL_M = 10_000;

const MAX_LOOKUPS = 16;

/** What the runs of one search share. */
interface Surroundings {
  near: LatLon | null;
  /** The streets of the settlements around. */
  local: Range[];
  /** Where each word leads that must match. */
  lookups: ReadonlyMap<QueryToken, Lookup>;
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

  constructor(
    private readonly file: SearchFile,
    private readonly settlements: Settlements,
    private readonly entrances: Entrances,
  ) {}

  /** The best finds first. */
  search(text: string, options: SearchOptions = {}): SearchResult[] {
    const typed = tidyApostrophes(text);
    // The last one takes the last word for finished: it may be short and misspelt.
    const readings = [typed, reread(typed), `${reread(typed)} `];
    const found = this.findFirst(readings, options);
    if (withoutGivenNames(typed) === typed || found.some(({ kind }) => kind !== 'poi')) return found;
    // A park may bear a first name that the street of the same person lacks.
    const unnamed = this.findFirst(readings.map(withoutGivenNames), options);
    const known = new Set(found.map(({ key }) => key));
    return [...found, ...unnamed.filter(({ key }) => !known.has(key))].slice(
      0,
      options.limit ?? DEFAULT_LIMIT,
    );
  }

  /** What the first reading finds that finds anything. */
  private findFirst(readings: string[], options: SearchOptions): SearchResult[] {
    for (const reading of new Set(readings)) {
      const found = this.find(reading, options);
      if (found.length > 0) return found;
    }
    return [];
  }

  private find(text: string, { near = null, limit = DEFAULT_LIMIT }: SearchOptions): SearchResult[] {
    const { rest, entrance } = splitEntrance(tidyNumbers(text));
    const { tokens: typed, house } = parseQuery(rest);
    const tokens = typed.slice(0, MAX_TOKENS);
    const required = tokens.filter(token => !token.optional);
    const surroundings = {
      near,
      local: near ? this.settlements.childrenOf(this.settlements.withHousesNear(near, LOCAL_M)) : [],
      lookups: new Map(required.map(token => [token, this.lookUp(token)])),
    };
    const withoutHouse = tokens.filter(token => !token.house);
    const results = [
      ...(house ? this.run(withoutHouse, house, surroundings) : []),
      // The number may also be part of a name, as in "10 Квітня".
      ...this.run(tokens, null, surroundings),
    ];
    const best = new Map<string, SearchResult>();
    for (const result of results) {
      const known = best.get(result.key);
      if (!known || result.score > known.score) best.set(result.key, result);
    }
    const ranked = withoutRepeats([...best.values()].sort(byScore));
    return (house && entrance ? withEntrances(ranked, house, entrance) : ranked).slice(0, limit);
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
  private run(
    tokens: QueryToken[],
    house: string | null,
    { near, local, lookups }: Surroundings,
  ): SearchResult[] {
    const required = tokens.filter(token => lookups.has(token));
    if (required.length === 0) return [];
    const fitting = required.map(token => lookups.get(token)!);
    const weighed = matchAll(fitting, local).map(match => {
      const entity = this.file.entity(match.id);
      return { entity, match, coarse: coarseScore(entity, match) - distancePenalty(near, entity) };
    });
    const candidates = house ? weighed.filter(({ entity }) => mayHaveHouse(entity)) : weighed;
    candidates.sort((a, b) => b.coarse - a.coarse);

    const query = scoredQuery(tokens, required, fitting);
    const isWellTyped = weighed.some(({ match }) => match.typo === 0);
    return candidates.slice(0, house ? MAX_SCORED_WITH_HOUSE : MAX_SCORED).flatMap(({ entity, match }) => {
      const points = score(this.file, entity, match, query) - (isWellTyped && match.typo ? RESEMBLES : 0);
      const there = points - distancePenalty(near, entity);
      if (!house) return entityResult(this.file, entity, there);

      const addresses = this.housesOf(entity, house).map(found => {
        // The way to the house counts, which may stand at the other end of a long street.
        const total = points + found.bonus - distancePenalty(near, found);
        return addressResult(this.file, this.entrances, entity, found, total);
      });
      if (entity.kind !== EntityKind.street) return addresses;
      return [...addresses, entityResult(this.file, entity, there - STREET_BEHIND_HOUSES)];
    });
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
    return houses.sort((a, b) => b.bonus - a.bonus).slice(0, MAX_HOUSES);
  }

  private hasEntrances({ index }: House): boolean {
    return this.entrances.of(index).length > 0;
  }
}

function houseBonus(house: string, wanted: string): number {
  if (house === wanted) return EXACT_HOUSE_BONUS;
  if (withSlash(house) === withSlash(wanted)) return SAME_HOUSE_BONUS;
  return house.startsWith(wanted) ? HOUSE_BEGUN_BONUS : 0;
}

function withSlash(house: string): string {
  return house.replace(/(\d[a-z]?)k(?=\d)/, '$1/');
}

function mayHaveHouse({ naddr, kind }: Entity): boolean {
  return naddr > 0 || kind === EntityKind.street;
}

const { compare } = new Intl.Collator();

function byScore(a: SearchResult, b: SearchResult): number {
  return b.score - a.score || compare(a.name, b.name) || (a.key < b.key ? -1 : 1);
}

/** Leaves out what reads like an earlier result and lies beside it. */
function withoutRepeats(results: SearchResult[]): SearchResult[] {
  const kept = new Map<string, SearchResult[]>();
  return results.filter(result => {
    const { kind, name, house, entrance, settlement } = result;
    const reading = [kind, name, house, entrance, settlement?.name].join('\n');
    const same = kept.get(reading) ?? [];
    if (same.some(other => haversineM(other, result) < REPEAT_M)) return false;
    kept.set(reading, [...same, result]);
    return true;
  });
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
