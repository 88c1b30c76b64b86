import type { House, SearchContent, SearchEntry, SettlementEntry } from '../maps/search/writeSearch';
import { DEGREE_M } from '../src/nav/geo/frame';
import type { Rng } from '../src/nav/mapmatch/particles/rng';
import { translit } from '../src/nav/search/fold';
import { EntityKind } from '../src/nav/search/searchFormat';

const SETTLEMENTS = 30_000;
const STREETS = 300_000;
const HOUSES = 2_000_000;
const SETTLEMENT_NAMES = 15_000;
const STREET_NAMES = 20_000;

const SYLLABLES =
  'ба бере бу ва вер ви га гай гор да до дуб жу за зе ка кали ко кру ку ла лева ли лу ма марти ми мо на нови о оле па пере по ра ро руд са сере сло со ста степ та те тро ха хво цвіт че чор ша шев ще ю я'.split(
    ' ',
  );
const SETTLEMENT_ENDINGS = ['нівка', 'рівка', 'ське', 'вець', 'лин', 'нички', 'пілля', 'городка'];
const STREET_ENDINGS = ['ченка', 'ренка', 'нська', 'вського', 'рова', 'чука', 'довича', 'лева', 'гірна'];

type Names = Pick<SearchEntry, 'name' | 'nameEn'>;

/**
 * A country of invented names in the sizes of a real one: the largest city has 80,000 houses, most villages one
 * street, and the commonest street names are found in every third settlement.
 */
export function inventCountry(random: Rng): SearchContent {
  const settlementNames = inventNames(random, SETTLEMENT_NAMES, SETTLEMENT_ENDINGS);
  const streetNames = inventNames(random, STREET_NAMES, STREET_ENDINGS);
  const weights = Array.from({ length: SETTLEMENTS }, (_, i) => 1 / (i + 3));
  const total = weights.reduce((sum, weight) => sum + weight, 0);

  const settlements = weights.map((weight, i): SettlementEntry => {
    const streets = Math.ceil((STREETS * weight) / total - 0.5) || 1;
    const houses = Math.ceil((HOUSES * weight) / total / streets);
    const centre = { lat: 45 + 7 * random.uniform(), lon: 23 + 17 * random.uniform() };
    const radiusM = 150 * Math.sqrt(streets);
    return {
      ...settlementNames[random.index(SETTLEMENT_NAMES)],
      ...centre,
      kind: EntityKind.place,
      tag: `place=${i < 100 ? 'city' : i < 1000 ? 'town' : 'village'}`,
      rank: 1 - Math.log10(i + 1) / 5,
      children: Array.from({ length: streets }, () => ({
        ...streetNames[Math.floor(STREET_NAMES * random.uniform() ** 4)],
        ...near(random, centre, radiusM),
        kind: EntityKind.street,
        tag: 'highway=residential',
        rank: random.uniform() ** 3 / 2,
        houses: Array.from({ length: houses }, (_, h): House => {
          return { number: `${h + 1}${h % 9 === 8 ? 'а' : ''}`, ...near(random, centre, radiusM) };
        }),
      })),
    };
  });
  return { settlements, elsewhere: [], stops: [] };
}

function inventNames(random: Rng, count: number, endings: string[]): Names[] {
  const names = new Set<string>();
  while (names.size < count) {
    const syllables = Array.from(
      { length: 2 + random.index(2) },
      () => SYLLABLES[random.index(SYLLABLES.length)],
    );
    const name = syllables.join('') + endings[random.index(endings.length)];
    names.add(name[0].toUpperCase() + name.slice(1));
  }
  return Array.from(names, name => ({ name, nameEn: translit(name) }));
}

function near(random: Rng, { lat, lon }: { lat: number; lon: number }, radiusM: number) {
  const offset = () => ((2 * random.uniform() - 1) * radiusM) / DEGREE_M;
  return { lat: lat + offset(), lon: lon + 1.5 * offset() };
}
