import type { LatLon } from '../geo/frame';
import type { ByteSource } from '../mapmatch/graph/byteSource';
import { type EntrancePoint, Entrances } from './entrances';
import { type HouseLabel, Houses } from './houses';
import { addressResult, entityResult, type SearchResult } from './results';
import { SearchFile } from './searchFile';
import { Settlements } from './settlementLookup';
import { atOnce, type Steps } from './steps';
import { type Box, type IndexPlace, Stops } from './stops';
import { type SearchOptions, TextSearch } from './textSearch';

/** A point in the country belongs to the settlement of a house this near. */
const SETTLEMENT_HOUSE_M = 300;
const ADDRESS_M = 75;

/**
 * Answers from one region's search file, without a network. Opening reads a few bytes; each question reads what
 * it needs, at once, and throws only when the file is damaged.
 */
export class SearchIndex {
  private readonly file: SearchFile;
  private readonly settlements: Settlements;
  private readonly entrances: Entrances;
  private readonly houses: Houses;
  private readonly stops: Stops | null;
  private readonly texts: TextSearch;

  /** Throws when the file is no search file or was cut off. Whoever opened the source closes it. */
  constructor(source: ByteSource) {
    this.file = new SearchFile(source);
    this.settlements = new Settlements(this.file);
    this.entrances = new Entrances(this.file);
    this.houses = new Houses(this.file, this.settlements);
    this.stops = this.file.placeSection && new Stops(this.file, this.file.placeSection);
    this.texts = new TextSearch(this.file, this.settlements, this.entrances);
  }

  /** Whether the file tells of places for a stop on the way. */
  get hasPlaces(): boolean {
    return this.stops !== null;
  }

  /** For when a search is to be expected: each step does a little of what the first one would wait for. */
  getReady(): Steps {
    return this.texts.getReady();
  }

  /** Settlements, streets, places and addresses by what a driver types, best first. */
  search(text: string, options?: SearchOptions): SearchResult[] {
    return atOnce(this.searchInSteps(text, options));
  }

  /** The same search for those who have a finger to listen to meanwhile. */
  searchInSteps(text: string, options?: SearchOptions): Steps<SearchResult[]> {
    return this.texts.search(text, options);
  }

  /** The settlement that a point lies in. */
  settlementAt(point: LatLon): SearchResult | null {
    const hit = this.houses.nearest(point, SETTLEMENT_HOUSE_M);
    const { settlements } = this.file.header;
    const id = hit && (hit.owner.id < settlements ? hit.owner.id : hit.owner.parent);
    const found = id !== null && id < settlements ? id : this.settlements.around(point);
    return found === null ? null : entityResult(this.file, this.file.entity(found));
  }

  nearestAddress(point: LatLon, maxM = ADDRESS_M): SearchResult | null {
    const hit = this.houses.nearest(point, maxM);
    return hit && addressResult(this.file, this.entrances, hit.owner, hit.house);
  }

  /** The first cities and towns. */
  majorSettlements(count = 8): SearchResult[] {
    const major: SearchResult[] = [];
    for (let id = 0; id < this.file.header.settlements && major.length < count; id++) {
      const settlement = entityResult(this.file, this.file.entity(id));
      if (!['place=city', 'place=town'].includes(settlement.tag)) break;
      major.push(settlement);
    }
    return major;
  }

  /** The house numbers within a radius in metres. */
  housesNear(point: LatLon, radiusM: number): HouseLabel[] {
    return this.houses.near(point, radiusM);
  }

  /** The doors of buildings inside a box in degrees. */
  entrancesIn(west: number, south: number, east: number, north: number): EntrancePoint[] {
    return this.entrances.within(west, south, east, north);
  }

  /** The places for a stop inside a box in degrees, of some categories or of all. */
  placesIn(box: Box, categories?: ReadonlySet<string>): IndexPlace[] {
    return this.stops?.within(box, categories) ?? [];
  }
}
