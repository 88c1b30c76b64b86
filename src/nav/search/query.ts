import { fold, foldHouse, STOPWORDS, unmixed } from './fold';
import { isGivenName } from './givenNames';
import { isNeedless, KINDS } from './streetKinds';

export interface QueryToken {
  text: string;
  /** May be the beginning of a word: still being typed, or cut short as in "ген. Швигіна". */
  prefix: boolean;
  /** Need not match. */
  optional: boolean;
  /** Comes from the word that holds the house number. */
  house: boolean;
  /** A first letter that stands for a name, as in "Ю. Гагаріна". */
  initial?: boolean;
}

export interface ParsedQuery {
  tokens: QueryToken[];
  /** The folded house number. */
  house: string | null;
}

export interface SplitQuery {
  rest: string;
  /** The folded label of a building's entrance. */
  entrance: string | null;
}

/** Two letters at least: a single one is an initial. */
const ABBREVIATION = /\p{L}{2}\.$/u;
const STUCK_ABBREVIATION = /(\p{L}{2}\.)(?=\p{L})/gu;

export function parseQuery(text: string): ParsedQuery {
  const words = text
    .replace(STUCK_ABBREVIATION, '$1 ')
    .split(/[\s,;]+/)
    .filter(Boolean);
  const open = !/[\s,;]$/.test(text);
  const houseAt = words.findLastIndex(word => /^\d/.test(word) && word.length <= 10);
  const houseEnd = houseAt + (hasLoneLetter(words, houseAt) ? 2 : 1);

  const tokens = words.flatMap((word, w) =>
    foldedParts(word).map(({ folded, isLetter }, f, all): QueryToken => {
      const isTyped = open && w === words.length - 1;
      const isCut = ABBREVIATION.test(word) && !STOPWORDS.has(folded);
      const prefix = (isTyped || isCut) && f === all.length - 1;
      const isHouse = w >= houseAt && w < houseEnd;
      return {
        text: folded,
        prefix,
        optional: isLetter || isOptional(folded, prefix),
        house: isHouse,
        initial: isLetter && !isHouse,
      };
    }),
  );
  const onlyNumbers = tokens.every(token => token.house || /^\d+$/.test(token.text));
  const house = houseAt < 0 || onlyNumbers ? '' : houseKey(words.slice(houseAt, houseEnd).join(''));
  return { tokens, house: house || null };
}

/** The folded words of one typed word, and which of them were a single letter: Ю, which the table spells "iu", is one. */
function foldedParts(word: string): { folded: string; isLetter: boolean }[] {
  const parts = word.normalize('NFC').match(/[\p{L}\p{N}\p{M}'’ʼ`]+/gu) ?? [];
  return parts.flatMap(part =>
    fold(part).map(folded => ({ folded, isLetter: /^\p{L}$/u.test(part) && !/\d/.test(folded) })),
  );
}

/** Whether a house number goes on in a word of its own, as in "8 б". */
function hasLoneLetter(words: string[], houseAt: number): boolean {
  const letter = words[houseAt + 1] ?? '';
  if (!/\d$/.test(words[houseAt] ?? '') || !/^\p{L}$/u.test(letter)) return false;
  // "22 п" is on its way to "22 під'їзд 3", and "22 м Одеса" or "22 в Одесі" tells the settlement.
  return !/[пp]/i.test(letter) && (houseAt + 2 === words.length || !/[мсгву]/i.test(letter));
}

function isOptional(word: string, prefix: boolean): boolean {
  return prefix ? KINDS.some(kind => kind.startsWith(word)) : isNeedless(word);
}

const START = String.raw`(?:^|[\s,;])`;
const APOSTROPHE = "['’ʼ`]?";
const ENTRANCE = String.raw`(?:п[іi]д${APOSTROPHE}[їi]зд|под[ъь]?езд|п\.?|entrance|entr?\.?|pid${APOSTROPHE}izd)`;
const ENTRANCE_BEGUN = `(?:п[іi]д${APOSTROPHE}[їi]?з?д?|под[ъь]?е?з?д?|entr?a?n?c?e?)`;
const LETTER = '[a-zа-яієїґ]';
const NUMBER = String.raw`\d[^\s,;]*(?:\s+${LETTER})?`;

const WORD_THEN_NUMBER = new RegExp(String.raw`${START}${ENTRANCE}\s*(\d{1,3}${LETTER}?)\s*$`, 'i');
// The letter is taken last, so that in 3й під'їзд the й is the ending of "third" and no part of the label.
const NUMBER_THEN_WORD = new RegExp(
  String.raw`${START}(\d{1,3}${LETTER}??)(?:\s*-?\s*[йиі])?\s*${ENTRANCE}\s*$`,
  'i',
);
const HOUSE_THEN_NUMBER = new RegExp(String.raw`(${START}${NUMBER})[\s,;]+(\d{1,3})\s*$`, 'i');
const WORD_BEGUN = new RegExp(String.raw`${START}${ENTRANCE_BEGUN}\s*$`, 'i');
const HOUSE = new RegExp(String.raw`${START}\d`);
const HOUSE_AT_END = new RegExp(String.raw`${START}${NUMBER}[\s,;]*$`, 'i');

/** Takes the entrance off the end of an address: Хрещатик 22 під'їзд 3, Хрещатик 22 п3, Хрещатик 22 3. */
export function splitEntrance(text: string): SplitQuery {
  if (!hasNumber(text)) return { rest: text, entrance: null };
  const marked = WORD_THEN_NUMBER.exec(text) ?? NUMBER_THEN_WORD.exec(text);
  if (marked) {
    const rest = text.slice(0, marked.index);
    if (HOUSE.test(rest)) return { rest, entrance: foldHouse(marked[1]) };
  }
  const bare = HOUSE_THEN_NUMBER.exec(text);
  if (bare && /[^\d\s,;]/.test(text.slice(0, bare.index))) {
    return { rest: text.slice(0, bare.index) + bare[1], entrance: bare[2] };
  }
  const begun = WORD_BEGUN.exec(text);
  if (begun) {
    const rest = text.slice(0, begun.index);
    // The blank ends the house number: it is no longer being typed.
    if (HOUSE_AT_END.test(rest)) return { rest: `${rest} `, entrance: null };
  }
  return { rest: text, entrance: null };
}

/** Most texts have none while they are typed: the rules for numbers need not even be compiled for the first letters. */
const hasNumber = (text: string) => /\d/.test(text);

const HOUSE_WORD = new RegExp(String.raw`(${START})(?:(?:№|будинок|буд\.?|дом|д\.?)\s*)+(?=\d)`, 'gi');
const BLOCK = new RegExp(
  String.raw`(${START}\d[^\s,;]*)[\s,;]+(?:к|корп|корпус|k|korp|korpus)\.?\s*(?=\d)`,
  'gi',
);
const SLASH = /(\d\p{L}?)\s*[/\\]\s*(?=\d)/gu;
const QUOTED_LETTER = /(\d)\s*[«"“”„'’](\p{L})[»"“”'’]/gu;
/** Phones and keyboards put these by themselves where a name has an apostrophe. */
const APOSTROPHE_LIKE = /(?<=\p{L})["“”„‘´′″](?=\p{L})/gu;
const FLAT = new RegExp(String.raw`(${START}\d.*?)[\s,;]+(?:кв|квартира)\.?\s*\d*(?=$|[\s,;])`, 'i');

/** Writes the numbers of an address as the map data does: "буд. №12, корп. 2, кв. 5" gives "12к2". */
export function tidyNumbers(text: string): string {
  if (!hasNumber(text)) return text;
  return (
    text
      .replace(HOUSE_WORD, '$1')
      .replace(BLOCK, '$1к')
      .replace(SLASH, '$1/')
      .replace(QUOTED_LETTER, '$1$2')
      // The blank in place of the flat ends the house number: it is no longer being typed.
      .replace(FLAT, '$1 ')
  );
}

/** Folds a house number for comparing: "5/а" is 5а, and "5-7" the house 5/7, whoever wrote it so. */
export function houseKey(text: string): string {
  return foldHouse(text.replace(/(\d)\s*\/\s*(?=\p{L})/gu, '$1').replace(/(\d)[-–—‑](?=\d)/g, '$1/'));
}

export function tidyApostrophes(text: string): string {
  return /["“”„‘´′″]/.test(text) ? text.replace(APOSTROPHE_LIKE, "'") : text;
}

/** Without the first names in an address, of which the map often lacks some. */
export function withoutGivenNames(text: string): string {
  const words = text.split(/(?<=[\s,;])/);
  return words.filter(word => !fold(word).some(isGivenName)).join('');
}

const NEEDLESS = [
  String.raw`[^\s,;]+\s+(?:область|обл\.?|район|р-н|oblast|region|raion|district)`,
  String.raw`україна|украина|ukraine|\d{5}`,
  String.raw`город|гор\.|набережна|майдан|селище`,
  String.raw`найближч[^\s,;]*|ближайш[^\s,;]*|nearest`,
];
const NEEDLESS_WORDS = new RegExp(String.raw`${START}(?:${NEEDLESS.join('|')})(?=$|[\s,;])`, 'gi');
const STUCK_NUMBER = /(\p{L}{3})(?=\d)/gu;

/**
 * Another reading of a text that leads nowhere: without words that say nothing to the search file, such as the region
 * and the postcode, with "Шевченка29" in two words, and with Cyrillic words all in Cyrillic.
 */
export function reread(text: string): string {
  return unmixed(text).replace(NEEDLESS_WORDS, ' ').replace(STUCK_NUMBER, '$1 ');
}

/** Another reading: words that no name holds may have been cut short, as in "шевч 29" or "ген швигіна". */
export function withCutWords(text: string, isKnown: (word: string) => boolean): string {
  return text.replace(/\p{L}{2,}(?=[\s,;])/gu, word => (fold(word).every(isKnown) ? word : `${word}.`));
}
