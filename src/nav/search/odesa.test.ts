/*
 * Searches the demo data for texts as drivers type them, near one fixed point, and compares the
 * title of the first result. All cases share one index, and results after the first are not looked
 * at.
 */
import { describe, expect, it } from 'vitest';
import { demoSearch } from '../../../maps/demo';
import { memorySource } from '../mapmatch/graph/byteSource';
import type { SearchResult } from './results';
import { SearchIndex } from './searchIndex';

const index = new SearchIndex(memorySource(demoSearch()));
const park = { lat: 46.4495, lon: 30.7449 };

function titleOf({ name, house, entrance }: SearchResult): string {
  // Missing parts drop out, so a house or entrance that the search reads by mistake shows up in
  // the title and fails the case.
  return [name, house, entrance && `під'їзд ${entrance}`].filter(Boolean).join(', ');
}

function firstOf(text: string): string | undefined {
  return index.search(text, { near: park }).map(titleOf)[0];
}

describe('what drivers in Odesa type', () => {
  // Some numbers are easily misread: "12/2" must stay one house number and not become entrance 2,
  // while the 10 of "10 квітня" belongs to the name and must not turn into a house.
  it.each([
    ['Шевченка 29', 'Шевченка проспект, 29'],
    ['просп. Шевченка, буд. 29, під’їзд 2', "Шевченка проспект, 29, під'їзд 2"],
    ['проспект Шевченко 12/2', 'Шевченка проспект, 12/2'],
    ['генуез', 'Генуезька вулиця'],
    ['Генуэзская 24а', 'Генуезька вулиця, 24а'],
    ['сегедська', 'Сегедська вулиця'],
    ['Сегедская улица, 12', 'Сегедська вулиця, 12'],
    ['бульв. Французький 52', 'Французький бульвар, 52'],
    ['бул. французский', 'Французький бульвар'],
    ['french boulevard 67', 'Французький бульвар, 67'],
    ['фонтанська дорога 33', 'Фонтанська дорога, 33'],
    ['Фонтанская дор', 'Фонтанська дорога'],
    ['пр-т Гагаріна 25', 'Гагаріна проспект, 25'],
    ['haharina ave 25', 'Гагаріна проспект, 25'],
    ['маршала говорова 10', 'Маршала Говорова вулиця, 10'],
    ['Адмиральский пр. 26', 'Адміральський проспект, 26'],
    ['10 квітня', '10-го Квітня площа'],
    ['площадь 10 апреля', '10-го Квітня площа'],
    ['парк победы', 'Парк Перемоги'],
    ['Victory Gardens', 'ТРК "Сади Перемоги"'],
    ['окко', 'ОККО'],
    ['Odessa', 'Одеса'],
  ])('"%s" leads to %s', (text, title) => {
    expect(firstOf(text)).toBe(title);
  });
});
