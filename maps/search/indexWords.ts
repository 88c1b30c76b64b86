import { fold, STOPWORDS, unmixed } from '../../src/nav/search/fold';

export interface Named {
  name: string;
  nameEn?: string;
  /** Further names under which it is found. */
  otherNames?: string[];
}

/** The words of all names in byte order, each with the ids of the entities that bear it. */
export function indexWords(entries: readonly Named[]): { word: string; ids: number[] }[] {
  const index = new Map<string, number[]>();
  entries.forEach(({ name, nameEn = '', otherNames = [] }, id) => {
    for (const word of new Set([name, nameEn, ...otherNames].flatMap(wordsOf))) {
      const ids = index.get(word);
      if (ids) ids.push(id);
      else index.set(word, [id]);
    }
  });
  return [...index].map(([word, ids]) => ({ word, ids })).sort((a, b) => (a.word < b.word ? -1 : 1));
}

/** Letters that people write otherwise in Latin than the official table does, which the search folds by. */
const EVERYDAY_LATIN: Record<string, string> = { г: 'g', и: 'i', ї: 'yi', й: 'y', х: 'h', ц: 'c', щ: 'sch' };

/**
 * The folded words of a name, as "gagarina" what is officially "haharina", as "вог" what is written WOG, and by what
 * they look like. Kinds of streets need no second one.
 */
function wordsOf(name: string): string[] {
  const everyday = name.toLowerCase().replace(/[гиїйхцщ]/g, letter => EVERYDAY_LATIN[letter]);
  const words = fold(name);
  const heard = words.map(word => word.replaceAll('w', 'v').replaceAll('g', 'h'));
  return [
    ...words,
    ...heard,
    ...fold(unmixed(name)),
    ...fold(everyday).filter((_, i) => !STOPWORDS.has(words[i])),
  ];
}
