import { expect, test } from 'vitest';
import type { SearchResult } from '../../nav/search/results';
import type { MapPick } from '../map/mapPresses';
import { namePin } from './pinName';

const result = (more: Partial<SearchResult>) => ({ tag: '', ...more }) as SearchResult;
const CITY = result({ kind: 'place', tag: 'place=city', name: 'Одеса', nameEn: 'Odesa' });
const HOUSE = result({ kind: 'address', name: 'Морська', nameEn: 'Morska', house: '8' });
const STREET = { name: 'Тиха', nameEn: 'Tykha' };

const pick = (zoom: number, onBuilding?: boolean, street: MapPick['street'] = STREET): MapPick => ({
  zoom,
  onBuilding,
  street,
});

test.each<[why: string, MapPick | undefined, found: (SearchResult | null)[], name: string | null]>([
  ['no map told a zoom', undefined, [CITY, HOUSE], 'Morska, 8 | Odesa'],
  ['a building under the finger', pick(16, true), [CITY, HOUSE], 'Morska, 8 | Odesa'],
  ['a street under the finger', pick(16, false), [CITY, HOUSE], 'Tykha | Odesa'],
  ['no street near', pick(16, false, null), [CITY, HOUSE], 'Morska, 8 | Odesa'],
  ['no house near', pick(16, true), [CITY, null], 'Tykha | Odesa'],
  ['no search file', pick(16), [null, null], 'Tykha | '],
  ['a wide map', pick(10), [CITY, HOUSE], 'Odesa | placeCity'],
  ['a map of the country', pick(8), [CITY, HOUSE], null],
  ['open land', pick(16, true, null), [null, null], null],
])('names a pin by what is near it: %s', (_, picked, [settlement, address], name) => {
  const index = { settlementAt: () => settlement, nearestAddress: () => address };
  const named = namePin({ lat: 46, lon: 30, pick: picked }, { index, language: 'en', t: key => key });
  expect(named && `${named.title} | ${named.detail}`).toBe(name);
});
