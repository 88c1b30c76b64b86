/*
 * Runs text searches against small search files built in memory and checks which finds come back,
 * in what order and with how many points. Each fixture goes from plain records through
 * `writeSearch` into bytes, and `SearchIndex` reads them back, so writer and reader are tested
 * together. Most cases share one index of two cities and a village and compare readable titles.
 * Cases that need exact points, many records or special distances build their own index.
 */
import { describe, expect, it } from 'vitest';
import {
  type House,
  type SearchEntry,
  type SettlementEntry,
  writeSearch,
} from '../../../maps/search/writeSearch';
import { memorySource } from '../mapmatch/graph/byteSource';
import type { SearchResult } from './results';
import { EntityKind } from './searchFormat';
import { SearchIndex } from './searchIndex';

const ODESA = { lat: 46.4825, lon: 30.7233 };
const DNIPRO = { lat: 48.4647, lon: 35.0462 };

function street(name: string, at = ODESA, houses: House[] = []): SearchEntry {
  return { kind: EntityKind.street, tag: 'highway=residential', name, ...at, rank: 0.2, houses };
}

function settlement(kind: string, name: string, at: typeof ODESA, children: SearchEntry[]): SettlementEntry {
  const rank = kind === 'city' ? 0.9 : 0.3;
  return { kind: EntityKind.place, tag: `place=${kind}`, name, ...at, rank, children };
}

/**
 * The offset is in degrees of latitude: 1e-4 is about 11 m and 1e-2 about 1.1 km, on either side
 * of the 150 m within which houses of one number count as one.
 */
function house(number: string, offset = 0, entrances: House['entrances'] = []): House {
  return { number, lat: ODESA.lat + offset, lon: ODESA.lon, entrances };
}

function indexOf(settlements: SettlementEntry[]): SearchIndex {
  return new SearchIndex(memorySource(writeSearch({ settlements, elsewhere: [], stops: [] }, '2025-01-01')));
}

/**
 * A missing house or entrance drops out of the title, and a find without a settlement, such as a
 * village itself, gets no brackets.
 */
function titleOf({ name, house, entrance, settlement }: SearchResult): string {
  const address = [name, house, entrance && `entrance ${entrance}`].filter(Boolean).join(' ');
  return settlement ? `${address} (${settlement.name})` : address;
}

/**
 * The doors stand about 1 m apart, and the last has no label.
 */
const doors = ['1', '2а', null].map((label, i) => ({ label, lat: ODESA.lat + i / 1e5, lon: ODESA.lon }));
/**
 * The order and places of the records matter. Number 12 comes after 120 and 12а, so only its bonus
 * can put it first. Of the three records of house 5, the first two lie 11 m apart and only the
 * second has doors, while the third is over a kilometre away.
 */
const index = indexOf([
  settlement('city', 'Дніпро', DNIPRO, [street('Шевченка вулиця', DNIPRO)]),
  settlement('city', 'Одеса', ODESA, [
    street("Левка Лук'яненка вулиця", ODESA, [
      ...['120', '12а', '12', '10', '12/1', '12б', '12в', '12г'].map((number, i) => house(number, i / 1e4)),
    ]),
    street('вулиця Шевченка'),
    street('Сонячна вулиця', ODESA, [
      house('6', 0, doors),
      house('6', 1e-4),
      house('5'),
      house('5', 1e-4, doors),
      house('5', 1e-2),
    ]),
    street('8 Березня вулиця', ODESA, [house('8')]),
    street('Мир'),
    street('вулиця Набережна'),
  ]),
  { ...settlement('village', 'Крижанівка', ODESA, [street('Шевченка вулиця')]), houses: [house('7')] },
]);
const search = (text: string, near?: typeof ODESA) => index.search(text, { near }).map(titleOf);

describe('a street is found', () => {
  it.each([
    "Лук'яненка",
    'Лук’яненка',
    'Лукʼяненка',
    'Лук`яненка',
    'Лукяненка',
    'лук',
    'Лук“яненка',
    'Лук”яненка',
    'Лук‘яненка',
    'Лук´яненка',
    'Лук′яненка',
    'Лук"яненка',
    '“Лук’яненка”',
    "улица Лук'яненка",
    "Лук'яненка улица",
    "вул. Лук'яненка",
    "ул.Лук'яненка",
    'ул Левка Лукяненка',
    'Lukianenka',
    'Lukyanenka street',
    'Levka Lukyanenka',
    'Лукьяненко',
    `${'Лукяненка '.repeat(8)} with more words than a search needs`,
    'Лукяненак',
    'Лукянека',
    'Лукяяненка',
    'Лукйаненка ',
    'Одеса, Лукяненка',
    'лукяненка одесса',
  ])('by "%s"', text => {
    // Comparing the whole list also proves that no other street slips in.
    expect(search(text)).toEqual(["Левка Лук'яненка вулиця (Одеса)"]);
  });
});

// An empty list means that every reading of the text failed, also those that reread it or cut
// words.
it.each([
  ['a wrong first letter', 'Хонячна'],
  ['a typo in three letters', 'Мит '],
  ['a typo in a number', 'Сонячна 9 Березня'],
  ['another word that nothing bears', 'Сонячна Кульбабова'],
  ['a town of another region', 'Львів Сонячна 5'],
  ['a first name alone', 'Тараса'],
  ['only kinds of streets', 'вул пр'],
])('%s finds nothing', (_, text) => {
  expect(search(text)).toEqual([]);
});

it.each([
  ['Набер', 'вулиця Набережна (Одеса)'],
  ['Набирежн', 'вулиця Набережна (Одеса)'],
  ['вул. Набережна, Одеса', 'вулиця Набережна (Одеса)'],
  ['набережна Мир', 'Мир (Одеса)'],
])('takes a kind of street for the name where it is one: "%s"', (text, title) => {
  expect(search(text)).toEqual([title]);
});

// The village shares its coordinates with Одеса, so only its name can keep the city's street of
// the same name out.
it('takes the name of a settlement for where to look', () => {
  expect(search('Крижанівка')).toEqual(['Крижанівка']);
  expect(search('Крижанівка Шевченка')).toEqual(['Шевченка вулиця (Крижанівка)']);
});

it('looks into every settlement of the name and into no other', () => {
  // Five villages are called Нове and three Старе. They lie about 11 km apart, so finds with the
  // same title are not merged as repeats.
  const villages = [...'НСННСНСН'].map((letter, i) => {
    const at = { ...ODESA, lat: ODESA.lat + i / 10 };
    return settlement('village', letter === 'Н' ? 'Нове' : 'Старе', at, [street('Садова', at)]);
  });
  const found = indexOf(villages).search('Нове Садова');
  expect(found.map(titleOf)).toEqual(Array(5).fill('Садова (Нове)'));
});

it('puts the nearer of two streets first', () => {
  expect(search('Шевченка', ODESA)[0]).toMatch('Одеса');
  expect(search('Шевченка', DNIPRO)[0]).toMatch('Дніпро');
});

describe('a find', () => {
  const at = { ...ODESA, rank: 0 };
  const cafe = { kind: EntityKind.poi, tag: 'amenity=cafe', name: 'Кафе Мрія', ...at };
  // A degree of latitude is about 111,195 m, so this is 9 km in degrees.
  const nineKm = 9000 / 111_195;
  // House 51 stands where the distant searcher will be, and house 5 stays 9 km behind.
  const houses = [house('5'), house('51', nineKm)];
  const sunny = { ...street('Сонячна вулиця', ODESA, houses), otherNames: ['Ленина'] };
  const city = indexOf([
    {
      ...settlement('city', 'Одеса', ODESA, [
        { ...sunny, ...at },
        { ...street('Левка Лукяненка'), rank: 1 },
        cafe,
      ]),
      rank: 1,
    },
  ]);
  const nineKmAway = { ...ODESA, lat: ODESA.lat + nineKm };
  // Distances give fractions, so the points are rounded to thousandths before they are compared
  // exactly.
  const pointsOf = (text: string, near?: typeof ODESA) =>
    city.search(text, { near }).map(({ score }) => Math.round(1000 * score) / 1000);

  // The sums are spelled out part by part. A trailing space marks the word as finished: "Сонячна "
  // earns 10 for the word, "Сонячн" only 7 as a beginning.
  it.each([
    ['the whole word', 'Сонячна ', 10 + 6 + 6],
    ['its beginning', 'Сонячн', 7 + 6 + 6],
    ['a misspelt word', 'Санячна ', 3 + 6 + 6],
    ['one misspelt twice', 'Санячма ', 1 + 6 + 6],
    ['a name that is not shown', 'Ленина ', 6 - 0.5 + 6],
    ['the settlement too', 'Одеса Сонячна ', 5 + 10 + 6 + 6],
    ['the settlement misspelt', 'Одиса Сонячна ', 2 + 10 + 6 + 6],
    ['half the name of a long street', 'Лукяненка ', 10 - 0.5 + 10],
    ['a large city', 'Одеса ', 10 + 6 + 28],
    ['a café', 'Мрія ', 10 - 0.5 + 3],
  ])('has points for %s: "%s"', (_, text, points) => {
    expect(pointsOf(text)).toEqual([points]);
    expect(pointsOf(text, nineKmAway)).toEqual([points - 7]);
  });

  it('has points for the way to a house and not to its street', () => {
    // These are the street's 22 points with the bonus for the exact house, with the one for a
    // number that begins alike, and less what a street loses behind its houses: 34, 27 and 18.
    const [exact, begun, itsStreet] = [22 + 12, 22 + 5, 22 - 4];
    expect(pointsOf('Сонячна 5')).toEqual([exact, begun, itsStreet]);
    // House 51 loses nothing because the distance is measured to the house, not to its street. The
    // first two then tie at 27.
    expect(pointsOf('Сонячна 5', nineKmAway)).toEqual([exact - 7, begun, itsStreet - 7]);
  });

  it('tells its kind', () => {
    const kinds = ['Одеса ', 'Сонячна ', 'Мрія ', 'Сонячна 5'].map(text => city.search(text)[0].kind);
    expect(kinds).toEqual(['place', 'street', 'poi', 'address']);
  });
});

it('takes two records of one name side by side for the same, but not farther apart', () => {
  // The parts lie at 0, 111 and 334 m. The first two merge, being less than 150 m apart, and the
  // third is too far from both.
  const parts = [0, 1e-3, 3e-3].map(north =>
    street('Набережна Моряків', { ...ODESA, lat: ODESA.lat + north }),
  );
  const quay = indexOf([settlement('city', 'Одеса', ODESA, parts)]);
  expect(quay.search('Моряків')).toHaveLength(2);
  expect(quay.search('Моряків', { limit: 1 })).toHaveLength(1);
});

it('knows the street around the corner among thousands of that name', () => {
  // Far more streets fit than the 250 that are scored, and the wanted one is in the last village.
  // The villages lie 111 m apart, but their names differ, so their streets don't merge.
  const villages = Array.from({ length: 3200 }, (_, i) => {
    const at = { lat: 45 + i / 1000, lon: 30 };
    return settlement('village', `Село ${i}`, at, [street('Шевченка', at, [house('5')])]);
  });
  const [last] = villages.slice(-1);
  const found = indexOf(villages).search('Шевченка', { near: last });
  expect(titleOf(found[0])).toBe('Шевченка (Село 3199)');
  // Without a limit of its own a search returns 20 finds.
  expect(found).toHaveLength(20);
});

it('finds a street as typed among hundreds of longer ones that only resemble it', () => {
  // These 300 exceed the 250 that get scored and have the higher rank, so the exact name must win
  // by its fit before names are read.
  const alike = Array.from({ length: 300 }, () => ({ ...street('Санячна'), rank: 1 }));
  const city = indexOf([settlement('city', 'Одеса', ODESA, [...alike, { ...street('Сонячна'), rank: 0 }])]);
  expect(city.search('Сонячна ')[0].name).toBe('Сонячна');
});

describe('with a house number', () => {
  it('offers that house, then those whose number begins alike, five at most, then the street', () => {
    // The fourth word of a title is the house number, or the settlement where there is no house.
    // Numbers 12в and 12г fall to the limit of five, and 10 doesn't begin with 12.
    expect(search("Лук'яненка 12").map(title => title.split(' ')[3])).toEqual([
      '12',
      '120',
      '12а',
      '12/1',
      '12б',
      '(Одеса)',
    ]);
  });

  it('offers the street when it lacks the house', () => {
    expect(search("Лук'яненка 99")).toEqual(["Левка Лук'яненка вулиця (Одеса)"]);
  });

  // The search runs once with 8 as a house and once with 8 as part of the name. Both find the
  // street, and its better score is kept.
  it('still finds a number that belongs to the name', () => {
    expect(search('8 Березня')).toEqual(['8 Березня вулиця (Одеса)', '8 Березня вулиця 8 (Одеса)']);
  });

  // Only streets are listed behind their houses, so the village itself doesn't follow.
  it('finds a house that stands in a village without a street', () => {
    expect(search('Крижанівка 7')).toEqual(['Крижанівка 7']);
  });

  it('takes a house recorded twice for one, at the record with the doors', () => {
    const [near, far] = index.search('Сонячна 5');
    const [other] = index.search('Сонячна 6');
    // House 5 moves to its second record, which has the doors. House 6 stays at its first, which
    // has them already.
    expect([near, other].map(({ lat }) => lat)).toEqual([46.4826, 46.4825]);
    expect(near.entrances.map(({ ref }) => ref)).toEqual(['1', '2а']);
    expect(far.lat).toBe(ODESA.lat + 1e-2);
  });

  it('leads to the wanted entrance first', () => {
    const [entrance, address] = index.search("Сонячна 5 під'їзд 2А");
    expect([entrance, address].map(titleOf)).toEqual([
      'Сонячна вулиця 5 entrance 2а (Одеса)',
      'Сонячна вулиця 5 (Одеса)',
    ]);
    // Six digits tell the doors apart, since they differ by 1e-5 degrees.
    expect(entrance.lat).toBeCloseTo(doors[1].lat, 6);
    // An entrance that the house lacks adds nothing, and the address stays first.
    expect(search("Сонячна 5 під'їзд 9")[0]).toBe('Сонячна вулиця 5 (Одеса)');
  });
});
