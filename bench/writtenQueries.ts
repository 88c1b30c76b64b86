import type { Rng } from '../src/nav/mapmatch/particles/rng';
import { translit } from '../src/nav/search/fold';

/** A street as the map names it, with what else people call it. */
export interface CityStreet {
  name: string;
  russian: string;
  /** Former names, the Ukrainian and the Russian one. */
  former: string[];
}

export interface WrittenQuery {
  way: string;
  text: string;
  street: CityStreet;
}

/** Each kind of street: how it is cut short, the locative, the accusative, and the Russian word. */
const KINDS: Record<string, [short: string, at: string, to: string, russian: string]> = {
  вулиця: ['вул.', 'вулиці', 'вулицю', 'улица'],
  провулок: ['пров.', 'провулку', 'провулок', 'переулок'],
  проспект: ['просп.', 'проспекті', 'проспект', 'проспект'],
  площа: ['пл.', 'площі', 'площу', 'площадь'],
  бульвар: ['бул.', 'бульварі', 'бульвар', 'бульвар'],
  узвіз: ['узвіз', 'узвозі', 'узвіз', 'спуск'],
  шосе: ['шосе', 'шосе', 'шосе', 'шоссе'],
  дорога: ['дорога', 'дорозі', 'дорогу', 'дорога'],
  алея: ['алея', 'алеї', 'алею', 'аллея'],
};

const GIVEN_NAMES = ['Тараса', 'Юрія', 'Івана', 'Миколи', 'Олександра', 'Павла', 'Михайла', 'Сергія', 'Лесі'];

/** Endings of adjectives in the nominative and what they become in "на Садовій" and "на Садову". */
const AT: [RegExp, string][] = [
  [/(?:а|я)$/, 'ій'],
  [/ий$/, 'ому'],
  [/ій$/, 'ьому'],
];
const TO: [RegExp, string][] = [
  [/а$/, 'у'],
  [/я$/, 'ю'],
];
const RUSSIAN_AT: [RegExp, string][] = [
  [/ая$/, 'ой'],
  [/яя$/, 'ей'],
  [/(?:ый|ой|ий)$/, 'ом'],
];
/** These endings lead from "вулиця Гагаріна" to the man himself. */
const PERSON: [RegExp, string][] = [
  [/енка$/, 'енко'],
  [/ського$/, 'ський'],
  [/цького$/, 'цький'],
  [/(ін|їн|ук|юк|ак|ич)а$/, '$1'],
  [/ери$/, 'ера'],
  [/оголя$/, 'оголь'],
];
const EVERYDAY: Record<string, string> = { г: 'g', и: 'i', ї: 'yi', й: 'y', х: 'h', ц: 'c', ы: 'y' };

/** The ways in which people write a street, each a rule over its names. */
export function writtenQueries(streets: CityStreet[], random: Rng): WrittenQuery[] {
  return streets.flatMap(street =>
    waysOf(street, random).flatMap(([way, text]) => (text ? [{ way, text, street }] : [])),
  );
}

function waysOf({ name, russian, former }: CityStreet, random: Rng): [way: string, text: string | null][] {
  const kind = name.split(' ').find(word => word in KINDS) ?? 'вулиця';
  const [short, at, to, russianKind] = KINDS[kind];
  const own = name
    .split(' ')
    .filter(word => word !== kind)
    .join(' ');
  const [first, ...others] = own.split(' ');
  const isAdjective = isAdjectiveOf(own);
  const atOwn = isAdjective ? changed(own, AT) : own;
  const house = 1 + random.index(90);
  const pick = <T>(...ways: T[]) => ways[random.index(ways.length)];
  const person = changed(own, PERSON);
  const given = GIVEN_NAMES[random.index(GIVEN_NAMES.length)];
  const isPerson = others.length === 0 && person !== own;
  const isInitialed =
    others.length === 1 &&
    /^[А-ЯЄІЇҐ]/.test(others[0]) &&
    /(?:а|я|и|і)$/.test(first) &&
    !isAdjectiveOf(others[0]);
  const russianOwn = russian.toLowerCase();
  return [
    ['as on the map', pick(`${kind} ${own}`, `${own} ${kind}`, `${short} ${own}`, own)],
    ['in another case', `на ${at} ${atOwn}`],
    ['in another case', isAdjective ? pick(`на ${atOwn}`, `по ${atOwn}`) : null],
    ['in another case', isAdjective ? pick(`на ${changed(own, TO)}`, `${to} ${changed(own, TO)}`) : null],
    ['in another case', isPerson ? person : null],
    ['a former name', former.length ? pick(...former) : null],
    ['in Russian', pick(`${russianKind} ${russianOwn}`, russianOwn, `ул. ${russianOwn}`)],
    [
      'in Russian',
      changed(russianOwn, RUSSIAN_AT) !== russianOwn ? `на ${changed(russianOwn, RUSSIAN_AT)}` : null,
    ],
    ['in Latin letters', latin(own, pick(true, false))],
    ['in Latin letters', latin(russianOwn, true)],
    ['with a typo', misspelt(random, own)],
    ['with a typo', `${short} ${misspelt(random, own)}`],
    [
      'with an initial',
      isInitialed
        ? pick(`${first[0]}. ${others[0]}`, `${first[0]}.${others[0]}`, `${short} ${first[0]}. ${others[0]}`)
        : null,
    ],
    ['with an initial', isPerson ? pick(`${given[0]}. ${own}`, `${given} ${own}`) : null],
    [
      'a pasted address',
      pick(
        `м. Одеса, ${short} ${own}, буд. ${house}, кв. 5`,
        `${kind} ${own}, ${house}, Одеса, Одеська область, Україна, 65000`,
        `${own} ${kind}, ${house}/а`,
        `${short} “${own}”, ${house} «А»`,
        `г. Одесса, ${russianKind} ${russian}, д. ${house}`,
      ),
    ],
  ];
}

function isAdjectiveOf(name: string): boolean {
  return /^[^ ]+(?:ськ|цьк|зьк|н|ов|ев|єв|ист)(?:а|я|ий|ій)$/.test(name) && !/(?:ін|їн)а$/.test(name);
}

function changed(text: string, endings: [RegExp, string][]): string {
  const fitting = endings.find(([ending]) => ending.test(text));
  return fitting ? text.replace(...fitting) : text;
}

function latin(text: string, isEveryday: boolean): string {
  const letters = text.toLowerCase();
  return translit(isEveryday ? letters.replace(/[гиїйхцы]/g, letter => EVERYDAY[letter]) : letters);
}

/** A letter left out, put in or mistaken, or two swapped in the longest word; never the first. */
export function misspelt(random: Rng, name: string): string {
  const word = name.split(/[^\p{L}]+/u).reduce((a, b) => (b.length > a.length ? b : a));
  const at = 1 + random.index(word.length - 2);
  const [before, letter, next, after] = [word.slice(0, at), word[at], word[at + 1], word.slice(at + 2)];
  const other = 'абвгдезиклмнопрсту'[random.index(18)];
  const slips = [next, other + letter + next, other + next, next + letter];
  return name.replace(word, before + slips[random.index(slips.length)] + after);
}
