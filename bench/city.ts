import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SearchContent, SearchEntry } from '../maps/search/writeSearch';
import { DEGREE_M } from '../src/nav/geo/frame';
import type { Rng } from '../src/nav/mapmatch/particles/rng';
import { translit } from '../src/nav/search/fold';
import { EntityKind } from '../src/nav/search/searchFormat';
import type { CityStreet } from './writtenQueries';

const CENTRE = { lat: 46.4825, lon: 30.7233 };
const CITY_M = 5000;
const REGION_M = 40_000;
const VILLAGES =
  'Усатове Крижанівка Фонтанка Таїрове Нерубайське Авангард Чорноморськ Южне Маяки Красносілка';
const VILLAGE_STREETS = 20;
/** Half of the streets bear their Russian names on the map, and as many the English ones. */
const TAGGED = 0.5;
const HOUSES = 30;

/** The streets of Odesa, of which `fixtures/cityNames.txt` has a line each. */
export function cityStreets(): CityStreet[] {
  const text = readFileSync(join(import.meta.dirname, 'fixtures/cityNames.txt'), 'utf8');
  const lines = text.split('\n').filter(line => line && !line.startsWith('#'));
  return lines.map(line => {
    const [today, former] = line.split(' < ');
    const [name, russian] = today.split(' / ');
    return { name, russian, former: former?.split(' / ') ?? [] };
  });
}

/** The city and villages around it, whose streets bear some of the same names. */
export function cityContent(streets: CityStreet[], random: Rng): SearchContent {
  const around = (radiusM: number) => {
    const offset = () => ((2 * random.uniform() - 1) * radiusM) / DEGREE_M;
    return { lat: CENTRE.lat + offset(), lon: CENTRE.lon + offset() };
  };
  const entryOf = ({ name, russian, former }: CityStreet, at: typeof CENTRE, rank: number): SearchEntry => {
    const isInRussian = random.uniform() < TAGGED;
    return {
      kind: EntityKind.street,
      tag: 'highway=residential',
      name,
      ...at,
      rank,
      nameEn: random.uniform() < TAGGED ? translit(name) : undefined,
      otherNames: isInRussian ? [russian, ...former] : former.slice(0, 1),
      houses: Array.from({ length: HOUSES }, (_, i) => ({ number: `${i + 1}`, ...at })),
    };
  };
  const villages = VILLAGES.split(' ').map(name => {
    const at = around(REGION_M);
    const children = Array.from({ length: VILLAGE_STREETS }, () =>
      entryOf(streets[random.index(streets.length)], at, 0.1),
    );
    return { kind: EntityKind.place, tag: 'place=village', name, ...at, rank: 0.4, children };
  });
  const children = streets.map(street => entryOf(street, around(CITY_M), 0.3 + 0.1 * random.uniform()));
  const city = { kind: EntityKind.place, tag: 'place=city', name: 'Одеса', otherNames: ['Одесса'] };
  return {
    settlements: [{ ...city, ...CENTRE, rank: 0.9, children }, ...villages],
    elsewhere: [],
    stops: [],
  };
}
