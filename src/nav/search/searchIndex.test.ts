/*
 * Checks the answers of `SearchIndex` in three ways. On the demo file they must equal what a plain
 * look at every decoded record gives; on a small hand-made country each answer can be worked out
 * by hand; and damaged files must be refused, or at least let a search come to an end. The demo
 * bytes and one random generator are shared by the whole module, so tests that alter a file do it
 * on a copy. The points are drawn while the module loads and the bits to flip come later from the
 * same generator, so an added draw shifts those after it.
 */
import { describe, expect, it } from 'vitest';
import { demoSearch } from '../../../maps/demo';
import { decodeSearch } from '../../../maps/search/decodeSearch';
import { type SearchContent, writeSearch } from '../../../maps/search/writeSearch';
import type { LatLon } from '../geo/frame';
import { haversineM } from '../geo/geodesy';
import { memorySource } from '../mapmatch/graph/byteSource';
import { Rng } from '../mapmatch/particles/rng';
import { ENTITY_BYTES, EntityKind, FLAG_PLACES, parseHeader } from './searchFormat';
import { SearchIndex } from './searchIndex';

const bytes = demoSearch();
const index = new SearchIndex(memorySource(bytes));
const everything = decodeSearch(bytes);
const houses = everything.entities.flatMap(({ name, houses }) =>
  houses.map(house => ({ street: name, ...house })),
);

const SEED = 11;
const random = new Rng(SEED);
const anywhere = (): LatLon => ({
  lat: 46.4354 + 0.019 * random.uniform(),
  lon: 30.7265 + 0.04 * random.uniform(),
});
/**
 * Drawn once, so the three comparisons below look at the same points, whichever of them runs.
 */
const points = Array.from({ length: 50 }, anywhere);

describe(`in Odesa, at 50 points of seed ${SEED}`, () => {
  it('finds the same house numbers as a look at every house', () => {
    for (const point of points) {
      // Both sides become sorted texts because only the set of houses matters, not their order. A
      // house found twice or left out still shows, as the lists then differ in length.
      const near = index.housesNear(point, 320).map(({ house, lat, lon }) => `${house} ${lat} ${lon}`);
      const all = houses.filter(house => haversineM(point, house) <= 320);
      expect(near.sort()).toEqual(all.map(({ number, lat, lon }) => `${number} ${lat} ${lon}`).sort());
    }
  });

  it('names the street of the nearest house', () => {
    for (const point of points) {
      const byDistance = houses.toSorted((a, b) => haversineM(point, a) - haversineM(point, b));
      const { street, number } = byDistance[0];
      // 75 m is the default reach of `nearestAddress`. Beyond it the answer must be null, however
      // clear the nearest house is.
      const isNear = haversineM(point, byDistance[0]) <= 75;
      const found = index.nearestAddress(point);
      expect(found && [found.name, found.house]).toEqual(isNear ? [street, number] : null);
    }
  });

  it('finds the same places for a stop as a look at all of them', () => {
    for (const { lat, lon } of points) {
      // The point is the south-west corner. With cells of 0.01 degree the box touches one or two
      // rows and two or three columns, so cells that are only partly inside are tried as well.
      const box = { south: lat, west: lon, north: lat + 0.008, east: lon + 0.012 };
      const isInside = (stop: LatLon) =>
        stop.lat >= box.south && stop.lat <= box.north && stop.lon >= box.west && stop.lon <= box.east;
      const inside = everything.stops.filter(isInside);
      // Order counts here, unlike for the houses: the index must give the places in the order in
      // which the decoded file lists them.
      expect(index.placesIn(box).map(({ name, lat, hours }) => ({ name, lat, hours }))).toEqual(
        inside.map(({ name, lat, hours }) => ({ name, lat, hours })),
      );
      const fuel = index.placesIn(box, new Set(['fuel']));
      // The decoded file keeps the category byte, the index gives its word; 1 is the position of
      // 'fuel' in `PLACE_CATEGORIES`.
      expect(fuel.length).toBe(inside.filter(({ category }) => category === 1).length);
    }
  });
});

const village = { lat: 46.56, lon: 30.79 };
/**
 * The city has no houses, so it can only be found by its reach. In the village, streets with
 * houses stand between streets without: Довга has two at 46.561, Коротка two at 46.564. Entities
 * are numbered Одеса 0, Крижанівка 1, then the streets from 2 on in the order given.
 */
const CONTENT: SearchContent = {
  settlements: [
    {
      kind: EntityKind.place,
      tag: 'place=city',
      name: 'Одеса',
      lat: 46.4825,
      lon: 30.7233,
      rank: 1,
      children: [],
    },
    {
      kind: EntityKind.place,
      tag: 'place=village',
      name: 'Крижанівка',
      ...village,
      rank: 0.2,
      houses: [{ number: '7', ...village, entrances: [{ label: null, ...village }] }],
      children: ['Порожня', 'Довга', 'Порожня', 'Порожня', 'Коротка'].map((name, i) => ({
        kind: EntityKind.street,
        tag: 'highway=residential',
        name,
        ...village,
        rank: 0,
        houses:
          name === 'Порожня'
            ? []
            : [1, 2].map(n => ({ number: `${n}`, lat: 46.56 + i / 1e3, lon: 30.79 + n / 1e3 })),
      })),
    },
  ],
  elsewhere: [],
  stops: [{ category: 'fuel', name: null, ...village, flags: 0, hours: null }],
};

describe('a place on the map', () => {
  const file = writeSearch(CONTENT, '2025-01-01');
  const country = new SearchIndex(memorySource(file));
  // Steps of a thousandth of a degree from the village: about 111 m to the north, about 76 m to
  // the east.
  const at = (north: number, east: number) => ({ lat: 46.56 + north / 1e3, lon: 30.79 + east / 1e3 });

  it('belongs to the settlement of a house nearby, else to one that reaches so far', () => {
    const settlementAt = (point: LatLon) => country.settlementAt(point)?.name;
    // House 2 of Коротка is about 150 m away, within the 300 m that decide by house; its street
    // leads to the village as parent.
    expect(settlementAt(at(4, 4))).toBe('Крижанівка');
    // No house is near, so the relative distance decides: 1668 of 2500 m for the village is 0.67,
    // about 11,480 of 15,000 m for the city 0.77.
    expect(settlementAt(at(15, 0))).toBe('Крижанівка');
    // The village is 3336 m away, past its 2500 m, while the city still reaches here.
    expect(settlementAt(at(-30, 0))).toBe('Одеса');
    expect(settlementAt({ lat: 48, lon: 30 })).toBeUndefined();
  });

  it('has the address of its street, past streets without houses', () => {
    const addressAt = (point: LatLon, maxM?: number) => {
      const address = country.nearestAddress(point, maxM);
      return address && [address.name, address.house, address.settlement?.name];
    };
    expect(addressAt(at(1, 2))).toEqual(['Довга', '2', 'Крижанівка']);
    // House 7 belongs to the village itself and not to a street, so the address names no
    // settlement besides.
    expect(addressAt(at(0, 0))).toEqual(['Крижанівка', '7', undefined]);
    expect(addressAt(at(4, 1))).toEqual(['Коротка', '1', 'Крижанівка']);
    // The nearest house is 111 m to the south: too far for the default 75 m, near enough for the
    // 150 m asked for next.
    expect(addressAt(at(5, 1))).toBeNull();
    expect(addressAt(at(5, 1), 150)).toEqual(['Коротка', '1', 'Крижанівка']);
  });

  it('has that address too where a street without houses is filed at the one before it', () => {
    const refiled = file.slice();
    const { entitiesAt } = parseHeader(refiled);
    // Entity 3 is Довга and 4 the empty street after it. Copying these four bytes makes both
    // records hold the same value there, and the house must still be found under Довга.
    const [long, empty] = [3, 4].map(id => entitiesAt + id * ENTITY_BYTES + 28);
    refiled.copyWithin(empty, long, long + 4);
    const address = new SearchIndex(memorySource(refiled)).nearestAddress(at(1, 2));
    expect([address?.name, address?.house]).toEqual(['Довга', '2']);
  });

  it('includes the edges of a box, and nothing lies in a box turned inside out', () => {
    // A box without any extent: it holds the village only because all four edges count as inside.
    const box = { south: village.lat, west: village.lon, north: village.lat, east: village.lon };
    expect(country.placesIn(box)).toHaveLength(1);
    expect(country.placesIn({ ...box, south: 47 })).toEqual([]);
    expect(country.entrancesIn(box.west, box.south, box.east, box.north)).toEqual([
      { ref: null, ...village },
    ]);
    // This box is the right way round but ends 0.1 degree south of the door.
    expect(country.entrancesIn(box.west, box.south - 1, box.east, box.north - 0.1)).toEqual([]);
  });

  it.each([
    ['city', 15_000],
    ['town', 6000],
    ['village', 2500],
    ['hamlet', 1200],
    ['farm', 1200],
  ])('lies in a %s without houses up to %i m from its middle', (kind, reachM) => {
    // The city's record is moved to the village and given another tag. It has no houses, so only
    // the reach of its kind can answer; 'farm' is not in that table and gets the reach for other
    // kinds.
    const settlement = { ...CONTENT.settlements[0], ...village, tag: `place=${kind}` };
    const alone = writeSearch({ ...CONTENT, settlements: [settlement] }, '2025-01-01');
    // Turns metres into the thousandths of a degree that `at` takes: 2510 m become 22.57.
    const isIn = (distanceM: number) =>
      new SearchIndex(memorySource(alone)).settlementAt(at((1000 * distanceM) / 111_195, 0)) !== null;
    expect([isIn(reachM - 10), isIn(reachM + 10)]).toEqual([true, false]);
  });

  // An odd and an even number of places, because the schedule numbers take two bytes each and are
  // padded to a multiple of four before the schedules begin.
  it.each([1, 2])('has its opening hours, be it one of %i', count => {
    const stops = Array.from({ length: count }, () => ({ ...CONTENT.stops[0], hours: [480, 1200] }));
    const open = new SearchIndex(memorySource(writeSearch({ ...CONTENT, stops }, '2025-01-01')));
    const box = { south: 46, west: 30, north: 47, east: 31 };
    expect(open.placesIn(box).map(({ hours }) => hours)).toEqual(stops.map(({ hours }) => hours));
  });

  it('lists cities and towns before anything is typed', () => {
    // The list ends at the first settlement that is neither city nor town, here the village.
    expect(country.majorSettlements().map(({ name }) => name)).toEqual(['Одеса']);
  });
});

describe('a file', () => {
  const open = (file: Uint8Array) => new SearchIndex(memorySource(file));
  const bare = writeSearch({ ...CONTENT, stops: [], settlements: [CONTENT.settlements[0]] }, '2025-01-01');

  it('may lack entrances and places', () => {
    const index = open(bare);
    expect(index.hasPlaces).toBe(false);
    expect(index.placesIn({ south: 0, west: 0, north: 90, east: 90 })).toEqual([]);
    expect(index.entrancesIn(0, 0, 90, 90)).toEqual([]);
    expect(index.search('Одеса')).toHaveLength(1);
  });

  it('is refused when it was cut off or lacks what it promises', () => {
    // The last byte is gone, but the header still tells the full size.
    expect(() => open(bytes.slice(0, -1))).toThrow(
      `search file is ${bytes.length - 1} bytes, header says ${bytes.length}`,
    );
    const promising = bare.slice();
    // Byte 6 is the low byte of the flags. The file now claims places but has no trailer for them.
    promising[6] = FLAG_PLACES;
    expect(() => open(promising)).toThrow('search file: no place trailer');
  });

  it(`with a wrong bit ends every search, with bits of seed ${SEED}`, () => {
    const { entitiesAt, addressesAt, tokenOffsetsAt, postingsAt } = parseHeader(bytes);
    let refused = 0;
    for (let i = 0; i < 400; i++) {
      // Three of four runs hit the token tables, the fourth the entities. The header stays whole.
      const [from, to] = i % 4 ? [tokenOffsetsAt, postingsAt] : [entitiesAt, addressesAt];
      const damaged = bytes.slice();
      damaged[from + random.index(to - from)] ^= 1 << random.index(8);
      // Opening stands outside the `try`: it must succeed, as only searching may fail here.
      const opened = open(damaged);
      try {
        for (const text of ['маршала говарова', 'перулок', 'станцыя', 'вулыця кастанди 5'])
          opened.search(text);
      } catch {
        // Counted once per file, since the first throw leaves the loop over the texts.
        refused++;
      }
    }
    // Shows that the flipped bits do reach what a search reads; otherwise ending without trouble
    // would prove little.
    expect(refused).toBeGreaterThan(50);
  });
});
