import type { QueryToken } from './query';
import type { Range } from './settlementLookup';
import { begunAt, countTyped, lengthsAt } from './typedLetters';
import type { WordTable } from './wordTable';

/** The words of a table that a misspelt word may mean. */
export interface NearWords {
  spans: Range[];
  /** Whole words. */
  words: string[];
  /** Beginnings, where the misspelt word is still being typed. */
  starts: string[];
}

/** How many typos are forgiven. Of few typed letters most words would be near, though щ alone is long in the table. */
export function typoBudget({ text, prefix }: QueryToken): number {
  if (/\d/.test(text) || text.length < (prefix ? 5 : 4)) return 0;
  const letters = countTyped(codesOf(text));
  if (letters < 4) return 0;
  return text.length >= 8 && letters >= 6 ? 2 : 1;
}

const codesOf = (text: string) => Array.from(text, letter => letter.charCodeAt(0));

/**
 * Finds the words with at least one typo and at most `budget`: a letter too many, too few or wrong, or two swapped
 * neighbours. A letter is what a driver types: ж, which the table spells zh, is one. The first is taken to be right.
 *
 * The distances to all beginnings of a word make a table with a row per letter. Words come in order, so each
 * goes on from the rows of the letters that it shares with the one before, and a beginning that is already too
 * far off rules out all words that share it.
 */
export function nearWords(table: WordTable, { text, prefix }: QueryToken, budget: number): NearWords {
  const near: NearWords = { spans: [], words: [], starts: [] };
  if (budget === 0) return near;
  const distances = new Distances(text);
  const { offsets, letters } = table;
  /** The word whose letters the rows belong to, and how many of them have a row. */
  let last = 0;
  let rows = 0;
  const { from, to } = table.beginningWith(text[0]);

  for (let word = from; word < to; ) {
    const start = offsets[word];
    const length = offsets[word + 1] - start;
    let depth = 0;
    while (depth < rows && depth < length && letters[start + depth] === letters[last + depth]) depth++;

    let next = 0;
    while (depth < length && next === 0) {
      depth++;
      const closest = distances.addRow(letters, start, depth);
      const distance = distances.whole(depth);
      const isNear = prefix && distance <= budget;
      // Too far off, it stays so however the word goes on.
      if (!isNear && closest <= budget) continue;
      next = table.endOfAlike(word, depth);
      // Without a typo it is the word as typed, which the search finds anyway.
      if (isNear && distance > 0) {
        near.starts.push(table.spell(word, depth));
        // Who types "Перем" is on the way to Перемоги and wants no провулок: such a word must be near as a whole.
        const isFar = (kind: number) => distances.toWord(table, kind, depth) > budget;
        near.spans.push(...without({ from: word, to: next }, table.kinds, isFar));
      }
    }
    if (next === 0) {
      next = word + 1;
      const distance = distances.whole(length);
      if (!prefix && distance > 0 && distance <= budget) {
        near.words.push(table.spell(word, length));
        near.spans.push({ from: word, to: next });
      }
    }
    last = start;
    rows = depth;
    word = next;
  }
  return near;
}

/** The distances of one text to a word that grows and shrinks at its end. */
class Distances {
  private readonly text: number[];
  /** Lengths of the typed letters that may end at each place of the text. */
  private readonly typed: (readonly number[])[];
  private readonly rows: Uint16Array[] = [];
  /** The smallest distance in each row. */
  private readonly closest: number[] = [];

  constructor(text: string) {
    this.text = codesOf(text);
    this.typed = Array.from({ length: text.length + 1 }, (_, end) => lengthsAt(this.text, 0, end));
    this.addRow(new Uint8Array(), 0, 0);
  }

  /** Between the whole text and the word's first letters. */
  whole(depth: number): number {
    return this.rows[depth][this.text.length];
  }

  /** To a whole word that shares its first letters with the present one. The rows behind those are no longer right. */
  toWord({ offsets, letters }: WordTable, word: number, shared: number): number {
    const start = offsets[word];
    const length = offsets[word + 1] - start;
    for (let depth = shared + 1; depth <= length; depth++) this.addRow(letters, start, depth);
    return this.whole(length);
  }

  /** Adds the last of a word's first letters. Returns how near the text may still come as the word goes on. */
  addRow(letters: Uint8Array, start: number, depth: number): number {
    const { text, typed, rows, closest } = this;
    rows[depth] ??= new Uint16Array(text.length + 1);
    const row = rows[depth];
    const end = start + depth;
    const lengths = lengthsAt(letters, start, end);
    const [before, above] = [rows[depth - 2], rows[depth - 1]];
    const [lastButOne, last] = [letters[end - 2], letters[end - 1]];
    let least = Infinity;
    for (let i = 0; i < row.length; i++) {
      if (lengths.length === 1 && typed[i].length === 1) {
        // As below, for the many letters that are one in Latin, too.
        const letter = text[i - 1];
        let distance = Math.min(above[i] + 1, row[i - 1] + 1, above[i - 1] + (letter === last ? 0 : 1));
        if (depth > 1 && letter === lastButOne && text[i - 2] === last) {
          distance = Math.min(distance, before[i - 2] + 1);
        }
        row[i] = distance;
        if (distance < least) least = distance;
        continue;
      }
      let distance = depth + i;
      for (const inWord of lengths) distance = Math.min(distance, rows[depth - inWord][i] + 1);
      for (const inText of typed[i]) {
        distance = Math.min(distance, row[i - inText] + 1);
        for (const inWord of lengths) {
          const isSame = inWord + inText === 2 && text[i - 1] === letters[end - 1];
          distance = Math.min(distance, rows[depth - inWord][i - inText] + (isSame ? 0 : 1));
          const both = inWord + inText;
          if (both <= depth && both <= i && this.isSwapped(letters, end, i, inWord, inText)) {
            distance = Math.min(distance, rows[depth - both][i - both] + 1);
          }
        }
      }
      row[i] = distance;
      if (distance < least) least = distance;
    }
    closest[depth] = least;
    // A letter that has begun may yet replace what its first Latin letters cost.
    let nearest = least;
    for (let back = begunAt(letters, start, end); back > 0; back--) {
      nearest = Math.min(nearest, closest[depth - back]);
    }
    return nearest;
  }

  /** Whether the word's last two letters, the last of them `inWord` long, end the text the other way round. */
  private isSwapped(letters: Uint8Array, end: number, i: number, inWord: number, inText: number): boolean {
    for (let k = 1; k <= inText; k++) if (letters[end - inWord - k] !== this.text[i - k]) return false;
    for (let k = 1; k <= inWord; k++) if (letters[end - k] !== this.text[i - inText - k]) return false;
    return true;
  }
}

/** What is left of a range without some of the words. */
function without({ from, to }: Range, words: number[], isOut: (word: number) => boolean): Range[] {
  const left: Range[] = [];
  let start = from;
  for (const word of words) {
    if (word < from || word >= to || !isOut(word)) continue;
    if (word > start) left.push({ from: start, to: word });
    start = word + 1;
  }
  if (start < to) left.push({ from: start, to });
  return left;
}
