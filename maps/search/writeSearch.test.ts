import { describe, expect, it } from 'vitest';
import { fold } from '../../src/nav/search/fold';
import { parseHeader } from '../../src/nav/search/searchFormat';
import { decodeSearch } from './decodeSearch';
import { type SearchContent, writeSearch } from './writeSearch';

const CONTENT: SearchContent = {
  settlements: [
    {
      kind: 1,
      tag: 'place=city',
      name: 'Одеса',
      nameEn: 'Odesa',
      otherNames: ['Одесса'],
      lat: 46.4825,
      lon: 30.7233,
      rank: 1,
      houses: [{ number: '7', lat: 46.48, lon: 30.72 }],
      children: [
        { kind: 2, tag: 'highway=service', name: 'Тупик', lat: 46.48, lon: 30.72, rank: 0 },
        {
          kind: 2,
          tag: 'highway=primary',
          name: 'проспект Шевченка',
          lat: 46.46,
          lon: 30.74,
          rank: 0.5,
          houses: [
            {
              number: '4А',
              lat: 46.461,
              lon: 30.741,
              entrances: [{ label: '1', lat: 46.4611, lon: 30.7411 }],
            },
            { number: '6', lat: 46.462, lon: 30.742 },
            {
              number: '8',
              lat: 46.463,
              lon: 30.743,
              entrances: [{ label: null, lat: 46.4631, lon: 30.7431 }],
            },
          ],
        },
      ],
    },
    {
      kind: 1,
      tag: 'place=village',
      name: 'Крижанівка',
      lat: 46.56,
      lon: 30.79,
      rank: 0.2,
      children: [{ kind: 3, tag: 'amenity=school', name: 'Школа Шевченка', lat: 46.56, lon: 30.79, rank: 0 }],
    },
  ],
  elsewhere: [{ kind: 2, tag: 'highway=trunk', name: 'М-14', lat: 46.6, lon: 30.9, rank: 0 }],
  stops: [
    { category: 'fuel', name: 'ОККО', lat: 46.561, lon: 30.79, flags: 3, hours: [0, 10080] },
    { category: 'parking', name: null, lat: 46.4511, lon: 30.7444, flags: 0, hours: null },
    { category: 'cafe', name: 'Кава', lat: 46.4599, lon: 30.7401, flags: 0, hours: [480, 1200, 1920, 2640] },
  ],
};

describe('a search file', () => {
  const file = decodeSearch(writeSearch(CONTENT, '2016-06-30'));
  const entity = (name: string) => file.entities.find(e => e.name === name)!;

  it('keeps settlements in front, with their streets, places and houses below them', () => {
    expect(file.settlements).toBe(2);
    expect(file.entities.map(e => [e.name, e.parent, e.children])).toEqual([
      ['Одеса', null, ['Тупик', 'проспект Шевченка']],
      ['Крижанівка', null, ['Школа Шевченка']],
      ['Тупик', 'Одеса', []],
      ['проспект Шевченка', 'Одеса', []],
      ['Школа Шевченка', 'Крижанівка', []],
      ['М-14', null, []],
    ]);
    expect(entity('Одеса')).toMatchObject({
      kind: 1,
      nameEn: 'Odesa',
      tag: 'place=city',
      rank: 65535,
      lat: 46.4825,
    });
    expect(entity('Одеса').houses).toEqual([{ number: '7', lat: 46.48, lon: 30.72, entrances: [] }]);
    expect(entity('проспект Шевченка').houses.map(h => [h.number, h.lat, h.lon, h.entrances])).toEqual([
      ['4А', 46.461, 30.741, ['1']],
      ['6', 46.462, 30.742, []],
      ['8', 46.463, 30.743, [null]],
    ]);
  });

  it('lets a settlement reach past its farthest house, 2.7 km away', () => {
    expect(entity('Одеса').reachM).toBe(3250);
    expect(entity('Крижанівка').reachM).toBe(0);
  });

  it('lists every name under its folded words, in byte order', () => {
    expect(file.words.map(([word]) => word)).toEqual(file.words.map(([word]) => word).sort());
    expect(Object.fromEntries(file.words)).toMatchObject({
      odesa: ['Одеса'],
      odessa: ['Одеса'],
      shevchenka: ['проспект Шевченка', 'Школа Шевченка'],
      14: ['М-14'],
    });
  });

  it('lists a name in Latin letters as it is heard too', () => {
    const wog = { kind: 3, tag: 'amenity=fuel', name: 'WOG', lat: 46.6, lon: 30.9, rank: 0 } as const;
    const { words } = decodeSearch(
      writeSearch({ settlements: [], elsewhere: [wog], stops: [] }, '2025-01-01'),
    );
    expect(words).toEqual(['вог', 'wog'].map(typed => [fold(typed)[0], ['WOG']]));
  });

  it('groups places by cell from south to north, with their hours', () => {
    expect(file.stops.map(({ cell, name, category, hours }) => [cell, name, category, hours])).toEqual([
      [13645 * 36000 + 21074, null, 6, null],
      [13645 * 36000 + 21074, 'Кава', 3, [480, 1200, 1920, 2640]],
      [13656 * 36000 + 21079, 'ОККО', 1, [0, 10080]],
    ]);
  });

  it('leaves out the sections that have nothing to hold', () => {
    const bare = writeSearch({ ...CONTENT, settlements: [], stops: [{ ...CONTENT.stops[1] }] }, '2016-06-30');
    expect(parseHeader(bare)).toMatchObject({ flags: 2, entities: 1, settlements: 0, osmDate: '2016-06-30' });
    expect(decodeSearch(bare).stops).toHaveLength(1);
    expect(parseHeader(writeSearch({ ...CONTENT, stops: [] }, '2016-06-30')).flags).toBe(1);
  });
});

describe('parseHeader', () => {
  it('refuses another format and tells what it found', () => {
    const bytes = writeSearch(CONTENT, '2016-06-30');
    bytes[4] = 2;
    expect(() => parseHeader(bytes)).toThrow('not a format-1 search file (VIRU 2)');
  });

  it('reads a date that fills its field', () => {
    expect(parseHeader(writeSearch(CONTENT, '2016-06-30T12:00')).osmDate).toBe('2016-06-30T12:00');
  });
});
