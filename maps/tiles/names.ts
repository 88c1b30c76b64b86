import type { Tags } from './feature';

export interface Names {
  name?: string;
  'name:uk'?: string;
  'name:en'?: string;
  /** For readers of Latin script, where there is no English name. */
  'name:latin'?: string;
}

/** The names that the map shows. A translation equal to the name itself is left out: readers fall back to it. */
export function namesOf(tags: Tags): Names {
  const ukrainian = tags['name:uk'];
  const english = tags['name:en'];
  const name = tags.name ?? ukrainian ?? english;
  if (!name) return {};
  const latin = english ? undefined : (tags.int_name ?? romanize(ukrainian ?? name));
  const unlessSame = (text?: string) => (text === undefined || text === name ? undefined : drawable(text));
  return {
    name: drawable(name),
    'name:uk': unlessSame(ukrainian),
    'name:en': unlessSame(english),
    'name:latin': unlessSame(latin),
  };
}

const STAND_INS: Record<string, string> = { ʼ: '’', ș: 'ş', ț: 'ţ', Ș: 'Ş', Ț: 'Ţ' };

/** The map's glyphs lack the apostrophe letter and the Romanian commas below; their twins look the same. */
export function drawable(text: string): string {
  return text.replace(/\s+/g, ' ').replace(/[ʼșțȘȚ]/g, letter => STAND_INS[letter]);
}

// The table of Ukraine's road signs and passports (Cabinet of Ministers, resolution 55 of 2010), and the
// letters that only Russian has. The second text stands inside a word.
const LETTERS: Record<string, string | [first: string, inside: string]> = {
  а: 'a',
  б: 'b',
  в: 'v',
  г: 'h',
  ґ: 'g',
  д: 'd',
  е: 'e',
  є: ['ye', 'ie'],
  ж: 'zh',
  з: 'z',
  и: 'y',
  і: 'i',
  ї: ['yi', 'i'],
  й: ['y', 'i'],
  к: 'k',
  л: 'l',
  м: 'm',
  н: 'n',
  о: 'o',
  п: 'p',
  р: 'r',
  с: 's',
  т: 't',
  у: 'u',
  ф: 'f',
  х: 'kh',
  ц: 'ts',
  ч: 'ch',
  ш: 'sh',
  щ: 'shch',
  ь: '',
  ю: ['yu', 'iu'],
  я: ['ya', 'ia'],
  ё: ['yo', 'io'],
  ъ: '',
  ы: 'y',
  э: 'e',
};

export function romanize(text: string): string {
  return text
    .replace(/(?<=\p{L})['’ʼ](?=\p{L})/gu, '')
    .replace(/зг/gi, pair => (pair[0] === 'З' ? 'Zgh' : 'zgh'))
    .replace(/(?<!\p{L})\p{Script=Cyrillic}|\p{Script=Cyrillic}/gu, (letter, at: number, whole: string) => {
      const latin = LETTERS[letter.toLowerCase()];
      if (latin === undefined) return letter;
      const starts = at === 0 || !/\p{L}/u.test(whole[at - 1]);
      const piece = typeof latin === 'string' ? latin : latin[starts ? 0 : 1];
      return letter === letter.toLowerCase() ? piece : piece.charAt(0).toUpperCase() + piece.slice(1);
    });
}
