/*
 * Checks nearWords against a plain recursive count of typos, on random words written to a search
 * file in memory and read back through a WordTable. The spans it returns are positions in that
 * table, so the sorted list here must number the words as the table does. A second test pins where
 * typoBudget grants none, one or two typos.
 */
import { expect, it } from 'vitest';
import { writeSearch } from '../../../maps/search/writeSearch';
import { memorySource } from '../mapmatch/graph/byteSource';
import { Rng } from '../mapmatch/particles/rng';
import { nearWords, typoBudget } from './nearWords';
import { SearchFile } from './searchFile';
import { EntityKind } from './searchFormat';
import { WordTable } from './wordTable';

const SEED = 4;
const random = new Rng(SEED);
/**
 * From these six letters ch, ia, kh, sh and shch come up often, where one typed letter takes
 * several Latin ones.
 */
const anyWord = (length: number) => Array.from({ length }, () => 'acskhi'[random.index(6)]).join('');
/**
 * They all start with a, like the texts below, because nearWords looks only among words with the
 * same first letter.
 */
const words = Array.from(new Set(Array.from({ length: 200 }, () => `a${anyWord(random.index(9))}`))).sort();
const content = words.map(name => ({ kind: EntityKind.poi, tag: 'a=b', name, lat: 46, lon: 30, rank: 0 }));
const file = writeSearch({ settlements: [], elsewhere: content, stops: [] }, '2025-01-01');
const table = new WordTable(new SearchFile(memorySource(file)));

const LONG_LETTERS = ['ch', 'ia', 'kh', 'sh', 'shch'];

/** The letters that a word may begin with. */
function firstLetters(word: string): string[] {
  // For "shcha" these are s, sh and shch; an ended word has none.
  return [word.slice(0, 1), ...LONG_LETTERS.filter(letter => word.startsWith(letter))].filter(Boolean);
}

/** Counted the slow way: by every way to go on from the beginnings of both words. */
function typos(a: string, b: string, known: Map<string, number>): number {
  if (a === b) return 0;
  const key = `${a} ${b}`;
  if (known.has(key)) return known.get(key)!;
  const after = (lettersA: string, lettersB: string) =>
    typos(a.slice(lettersA.length), b.slice(lettersB.length), known);
  const ways = [
    ...firstLetters(a).map(letter => 1 + after(letter, '')),
    ...firstLetters(b).map(letter => 1 + after('', letter)),
  ];
  for (const inA of firstLetters(a)) {
    for (const inB of firstLetters(b)) ways.push(after(inA, inB) + (inA === inB ? 0 : 1));
    // Swapped neighbours cost one: from "ska" to "ksa", s and k trade places and the rest is
    // equal.
    for (const next of firstLetters(a.slice(inA.length))) {
      if (b.startsWith(next + inA)) ways.push(1 + after(inA + next, next + inA));
    }
  }
  known.set(key, Math.min(...ways));
  return known.get(key)!;
}

it(`finds the same words as counting the typos of each, with words of seed ${SEED}`, () => {
  for (let i = 0; i < 15; i++) {
    const text = `a${anyWord(4 + random.index(3))}`;
    const known = new Map<string, number>();
    const isNear = (word: string, budget: number) => typos(text, word, known) <= budget;
    for (const budget of [1, 2]) {
      const near = nearWords(table, { text, prefix: false, optional: false, house: false }, budget);
      const expected = words.filter(word => word !== text && isNear(word, budget));
      expect([text, near.words]).toEqual([text, expected]);

      const begun = nearWords(table, { text, prefix: true, optional: false, house: false }, budget);
      const found = begun.spans.flatMap(({ from, to }) => words.slice(from, to));
      const beginnings = (word: string) => Array.from(word, (_, end) => word.slice(0, end + 1));
      // Words that begin with the text itself count too: their beginning one letter short is one
      // typo off.
      const expectedBegun = words.filter(word => beginnings(word).some(start => isNear(start, budget)));
      expect([text, found]).toEqual([text, expectedBegun]);
    }
  }
});

// A trailing space marks a finished word, which needs four Latin letters instead of five. Two
// typos take eight Latin and six typed letters: khreshch has the eight but only four typed ones.
it.each([
  ['abc ', 0],
  ['abcd ', 1],
  ['abcd', 0],
  ['abcde', 1],
  ['abcdefgh', 2],
  ['abcdefg1', 0],
  // Щщщ, хрещ and Шевчен.
  ['shchshchshch', 0],
  ['khreshch', 1],
  ['shevchen', 2],
])('forgives in "%s" typos: %i', (typed, budget) => {
  const prefix = !typed.endsWith(' ');
  expect(typoBudget({ text: typed.trim(), prefix, optional: false, house: false })).toBe(budget);
});
