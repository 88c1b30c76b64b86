import { expect, it } from 'vitest';
import { placeOfLink } from './placeLink';

const PLACE = {
  id: 'search:a1@46.4,30.7',
  title: 'Генуезька вулиця, 24',
  detail: 'Одеса',
  lat: 46.4,
  lon: 30.7,
};
const DOOR = { ref: '2', lat: 46.4, lon: 30.7 };

it('reads a place as another screen hands it over', () => {
  const place = { ...PLACE, entrances: [DOOR] };
  expect(placeOfLink(JSON.stringify(place))).toEqual(place);
});

it('leaves out what only a foreign link can hold', () => {
  const foreign = { ...PLACE, detail: { a: 1 }, entrances: [null, { ...DOOR, lon: '30' }], more: 1 };
  expect(placeOfLink(JSON.stringify(foreign))).toEqual({ ...PLACE, detail: null });
});

it.each([
  undefined,
  'null',
  '{"id":',
  JSON.stringify({ ...PLACE, id: 5 }),
  JSON.stringify({ ...PLACE, title: undefined }),
  JSON.stringify({ ...PLACE, lat: '46.4' }),
  JSON.stringify({ ...PLACE, lat: 90.1 }),
  JSON.stringify({ ...PLACE, lon: null }),
])('finds no place in %s', link => {
  expect(placeOfLink(link)).toBeNull();
});
