import { describe, expect, it } from 'vitest';
import {
  type House,
  type SearchEntry,
  type SettlementEntry,
  writeSearch,
} from '../../../maps/search/writeSearch';
import { memorySource } from '../mapmatch/graph/byteSource';
import { EntityKind } from './format';
import type { SearchResult } from './results';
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

function house(number: string, offset = 0, entrances: House['entrances'] = []): House {
  return { number, lat: ODESA.lat + offset, lon: ODESA.lon, entrances };
}

function indexOf(settlements: SettlementEntry[]): SearchIndex {
  return new SearchIndex(memorySource(writeSearch({ settlements, elsewhere: [], stops: [] }, '2025-01-01')));
}

function titleOf({ name, house, entrance, settlement }: SearchResult): string {
  const address = [name, house, entrance && `entrance ${entrance}`].filter(Boolean).join(' ');
  return settlement ? `${address} (${settlement.name})` : address;
}

const doors = ['1', '2а', null].map((label, i) => ({ label, lat: ODESA.lat + i / 1e5, lon: ODESA.lon }));
const index = indexOf([
  settlement('city', 'Дніпро', DNIPRO, [street('Шевченка вулиця', DNIPRO)]),
  settlement('city', 'Одеса', ODESA, [
    street("Левка Лук'яненка вулиця", ODESA, [
      ...['120', '12а', '12', '10', '12/1', '12б', '12в', '12г'].map((number, i) => house(number, i / 1e4)),
    ]),
    street('вулиця Шевченка'),
    street('Сонячна вулиця', ODESA, [house('5'), house('5', 1e-4, doors), house('5', 1e-2)]),
    street('8 Березня вулиця', ODESA, [house('8')]),
    street('Мир'),
  ]),
  { ...settlement('village', 'Крижанівка', ODESA, [street('Шевченка вулиця')]), houses: [house('7')] },
]);
const search = (text: string, near?: typeof ODESA) => index.search(text, { near }).map(titleOf);

describe('a street is found', () => {
  it.each([
    ...["Лук'яненка", 'Лук’яненка', 'Лукʼяненка', 'Лук`яненка', 'Лукяненка', 'лук'],
    ...["улица Лук'яненка", "Лук'яненка улица", "вул. Лук'яненка", "ул.Лук'яненка", 'ул Левка Лукяненка'],
    ...['Lukianenka', 'Lukyanenka street', 'Levka Lukyanenka', 'Лукьяненко'],
    ...['Лукяненак', 'Лукянека', 'Лукяяненка', 'Лукйаненка ', 'Одеса, Лукяненка', 'лукяненка одесса'],
  ])('by "%s"', text => {
    expect(search(text)).toEqual(["Левка Лук'яненка вулиця (Одеса)"]);
  });
});

it.each([
  ['a wrong first letter', 'Хонячна'],
  ['a typo in three letters', 'Мит '],
  ['a typo in a number', 'Сонячна 9 Березня'],
  ['another word that nothing bears', 'Сонячна Кульбабова'],
  ['only kinds of streets', 'вул пр'],
])('%s finds nothing', (_, text) => {
  expect(search(text)).toEqual([]);
});

it('takes the name of a settlement for where to look', () => {
  expect(search('Крижанівка')).toEqual(['Крижанівка']);
  expect(search('Крижанівка Шевченка')).toEqual(['Шевченка вулиця (Крижанівка)']);
});

it('puts the nearer of two streets first', () => {
  expect(search('Шевченка', ODESA)[0]).toMatch('Одеса');
  expect(search('Шевченка', DNIPRO)[0]).toMatch('Дніпро');
});

it('takes two records of one name side by side for the same, but not farther apart', () => {
  const parts = [0, 1e-3, 3e-3].map(north =>
    street('Набережна Моряків', { ...ODESA, lat: ODESA.lat + north }),
  );
  const quay = indexOf([settlement('city', 'Одеса', ODESA, parts)]);
  expect(quay.search('Моряків')).toHaveLength(2);
  expect(quay.search('Моряків', { limit: 1 })).toHaveLength(1);
});

it('knows the street around the corner among thousands of that name', () => {
  const villages = Array.from({ length: 3200 }, (_, i) => {
    const at = { lat: 45 + i / 1000, lon: 30 };
    return settlement('village', `Село ${i}`, at, [street('Шевченка', at, [house('5')])]);
  });
  const [last] = villages.slice(-1);
  const [first] = indexOf(villages).search('Шевченка', { near: last });
  expect(titleOf(first)).toBe('Шевченка (Село 3199)');
});

describe('with a house number', () => {
  it('offers that house, then those whose number begins alike, five at most, then the street', () => {
    expect(search("Лук'яненка 12").map(title => title.split(' ')[3])).toEqual([
      ...['12', '120', '12а', '12/1', '12б'],
      '(Одеса)',
    ]);
  });

  it('offers the street when it lacks the house', () => {
    expect(search("Лук'яненка 99")).toEqual(["Левка Лук'яненка вулиця (Одеса)"]);
  });

  it('still finds a number that belongs to the name', () => {
    expect(search('8 Березня')).toEqual(['8 Березня вулиця (Одеса)', '8 Березня вулиця 8 (Одеса)']);
  });

  it('finds a house that stands in a village without a street', () => {
    expect(search('Крижанівка 7')).toEqual(['Крижанівка 7']);
  });

  it('takes a house recorded twice for one, at the record with the doors', () => {
    const [near, far] = index.search('Сонячна 5');
    expect(near.entrances.map(({ ref }) => ref)).toEqual(['1', '2а']);
    expect(far.lat).toBe(ODESA.lat + 1e-2);
  });

  it('leads to the wanted entrance first', () => {
    const [entrance, address] = index.search("Сонячна 5 під'їзд 2А");
    expect([entrance, address].map(titleOf)).toEqual([
      'Сонячна вулиця 5 entrance 2а (Одеса)',
      'Сонячна вулиця 5 (Одеса)',
    ]);
    expect(entrance.lat).toBeCloseTo(doors[1].lat, 6);
    expect(search("Сонячна 5 під'їзд 9")[0]).toBe('Сонячна вулиця 5 (Одеса)');
  });
});
