/*
 * Checks both lines of a search result in Ukrainian and English, with the real string tables. The
 * cases change a few fields of one base result and run from addresses over streets and settlements
 * to points of interest.
 */
import { expect, it } from 'vitest';
import { en, uk } from '../../i18n/strings';
import type { SearchResult } from '../../nav/search/results';
import { resultDetail, resultTitle } from './searchText';

const LVIV = { name: 'Львів', nameEn: 'Lviv' };
const result: SearchResult = {
  key: 'a1',
  kind: 'address',
  name: 'Хрещатик',
  nameEn: 'Khreshchatyk',
  tag: 'highway=primary',
  house: null,
  entrance: null,
  entrances: [],
  settlement: null,
  lat: 50,
  lon: 30,
  score: 0,
};

function linesOf(language: 'uk' | 'en', change: Partial<SearchResult>): string[] {
  const table = language === 'uk' ? uk : en;
  // One tuple of arguments, spread into both functions so that the two lines come from the same
  // input.
  const read = [{ ...result, ...change }, language, (key: keyof typeof uk) => table[key]] as const;
  return [resultTitle(...read), resultDetail(...read)];
}

// The fallbacks matter most here: a missing English name gives way to the local one, an unlisted
// place is an area, a tag without wording shows its raw value with spaces, and a tag without "="
// leaves the detail empty.
it.each<[language: 'uk' | 'en', change: Partial<SearchResult>, title: string, detail: string]>([
  ['uk', { house: '22', entrance: '3' }, 'Хрещатик, 22, під’їзд 3', 'Адреса'],
  ['en', { house: '22', entrance: '3', settlement: LVIV }, 'Khreshchatyk, 22, entrance 3', 'Lviv'],
  ['en', { kind: 'street', nameEn: null }, 'Хрещатик', 'Street'],
  ['en', { kind: 'place', tag: 'place=hamlet' }, 'Khreshchatyk', 'Village'],
  ['uk', { kind: 'place', tag: 'place=farm', settlement: LVIV }, 'Хрещатик', 'Місцевість · Львів'],
  ['en', { kind: 'poi', tag: 'amenity=fuel' }, 'Khreshchatyk', 'Fuel'],
  ['uk', { kind: 'poi', tag: 'amenity=ice_cream', settlement: LVIV }, 'Хрещатик', 'ice cream · Львів'],
  ['uk', { kind: 'poi', tag: 'railway=tram_stop' }, 'Хрещатик', 'Зупинка трамвая'],
  ['uk', { kind: 'poi', tag: 'shop=art' }, 'Хрещатик', 'Магазин'],
  ['en', { kind: 'poi', tag: 'railway=tram_stop' }, 'Khreshchatyk', 'tram stop'],
  ['uk', { kind: 'poi', tag: 'odd' }, 'Хрещатик', ''],
])('%s %o', (language, change, title, detail) => {
  expect(linesOf(language, change)).toEqual([title, detail]);
});
