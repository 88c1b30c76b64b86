/**
 * The endings of a word on the map, and behind the colon those with which people write it, all folded as in the search
 * file: who goes to "Садовій", "Садовую" or "Садовая" wants Садова, and who asks for "Гагарін" the street of Гагаріна.
 */
const ENDINGS = [
  // Садова, Верхня, Кобилянської.
  'a ia oi: a ia oi ii u oiu iu aia uiu iaia ei iuiu',
  // Садовий, Грушевського.
  'yi oho: yi oho omu ym om',
  // Нижній.
  'ii oho: ii oho omu im yi eho emu em',
  // Харківське.
  'e: oho omu ym oe om',
  // Гагаріна, Шевченка, Гоголя, Миру, Ужгород.
  '- a o u ia iu: - a o u i e ovi om ym ia iu em evi',
  // Перемоги, Волі, Одеса.
  'a y i ia: a y i u oiu ia iu eiu e',
  // Космонавтів, Герої, Суми.
  'y i iv: y i iv ov ev am akh iam iakh',
  // Незалежності.
  'ist osti: ist osti istiu ost',
  // Харків, Київ, Львів.
  'iv: ova ovi ovu ovom ieva ievi ievu ievom ov ev eve ove',
].map(line => {
  const [onMap, typed] = line.split(': ').map(endings => endings.replace('-', '').split(' '));
  return { onMap, typed };
});

/** The last letters of a stem that change before і, as in "на дорозі" and "на Молдаванці". */
const CHANGED = [
  ['zi', 'h'],
  ['tsi', 'k'],
  ['si', 'kh'],
];
const NOUN_ENDINGS = ['a', 'y'];

const MIN_STEM = 3;
/** For endings that lead to one other alone: Львів has no longer stem. */
const MIN_STEM_OF_ONE = 2;

/** The other forms of a folded word, whether or not they are words. */
export function formsOf(word: string): string[] {
  const forms = new Set<string>();
  for (const { onMap, typed } of ENDINGS) {
    const minStem = onMap.length === 1 ? MIN_STEM_OF_ONE : MIN_STEM;
    for (const ending of typed) {
      const stem = word.slice(0, word.length - ending.length);
      if (!word.endsWith(ending) || stem.length < minStem) continue;
      for (const other of onMap) forms.add(stem + other);
    }
  }
  for (const [ending, letter] of CHANGED) {
    const stem = word.slice(0, word.length - ending.length);
    if (word.endsWith(ending) && stem.length >= MIN_STEM) {
      for (const other of NOUN_ENDINGS) forms.add(stem + letter + other);
    }
  }
  forms.delete(word);
  return [...forms];
}

/** How words that Russian shares with Ukrainian begin there, and the names of many streets. */
const RUSSIAN_BEGINNINGS: [RegExp, string][] = [
  [/^ekater/, 'kater'],
  [/^aleks/, 'oleks'],
  [/^elen/, 'olen'],
  [/^n[yi]kol/, 'mykol'],
  [/^y(?=[^aeiouy])/, 'i'],
  [/^e/, 'ie'],
];
const RUSSIAN_ENDINGS: [RegExp, string][] = [
  [/[yi]chesk(?=[aouy])/, 'ichn'],
  [/(?:iaia|iuiu|ei)$/, 'ia'],
  [/(?:aia|uiu|oi|ii|oiu)$/, 'a'],
  [/(?:omu|om|ym)$/, 'yi'],
];

/**
 * A folded word as the map may have it, from the Russian one in any case: "Дерибасовской" gives "derybasovska". The
 * letters in which it still differs are found as typos.
 */
export function asInUkrainian(word: string): string {
  const begun = RUSSIAN_BEGINNINGS.find(([beginning]) => beginning.test(word));
  const whole = begun ? word.replace(...begun) : word;
  return RUSSIAN_ENDINGS.reduce((changed, [ending, other]) => {
    const stem = changed.replace(ending, '');
    // What is left of "ййй" would be the beginning of any word.
    return stem.length < MIN_STEM ? changed : changed.replace(ending, other);
  }, whole);
}
