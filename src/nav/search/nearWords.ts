import type { QueryToken } from './query';
import type { Range } from './settlements';
import type { WordTable } from './wordTable';

/** The words of a table that a misspelt word may mean. */
export interface NearWords {
  spans: Range[];
  /** Whole words. */
  words: string[];
  /** Beginnings, where the misspelt word is still being typed. */
  starts: string[];
}

/** How many typos are forgiven. */
export function typoBudget({ text, prefix }: QueryToken): number {
  if (/\d/.test(text)) return 0;
  if (text.length >= 8) return 2;
  return text.length >= (prefix ? 5 : 4) ? 1 : 0;
}

/**
 * Finds the words with at least one typo and at most `budget`: a letter too many, too few or wrong, or two swapped
 * neighbours. The first letter is taken to be right.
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
      const closest = distances.addRow(depth, letters[start + depth - 1], letters[start + depth - 2]);
      const distance = distances.whole(depth);
      const isNear = prefix && distance <= budget;
      // Too far off, it stays so however the word goes on.
      if (!isNear && closest <= budget) continue;
      const beginning = spell(table, word, depth);
      next = table.endOf(beginning);
      // Without a typo it is the word as typed, which the search finds anyway.
      if (isNear && distance > 0) {
        near.starts.push(beginning);
        near.spans.push({ from: word, to: next });
      }
    }
    if (next === 0) {
      next = word + 1;
      const distance = distances.whole(length);
      if (!prefix && distance > 0 && distance <= budget) {
        near.words.push(spell(table, word, length));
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
  private readonly rows: Uint16Array[];

  constructor(text: string) {
    this.text = Array.from(text, letter => letter.charCodeAt(0));
    this.rows = [Uint16Array.from({ length: text.length + 1 }, (_, i) => i)];
  }

  /** Between the whole text and the word's first letters. */
  whole(depth: number): number {
    return this.rows[depth][this.text.length];
  }

  /** Adds a letter as the word's last. Returns the smallest distance to any beginning of the text. */
  addRow(depth: number, letter: number, letterBefore: number): number {
    const { text, rows } = this;
    rows[depth] ??= new Uint16Array(text.length + 1);
    const row = rows[depth];
    const above = rows[depth - 1];
    row[0] = depth;
    let closest = depth;
    for (let i = 1; i < row.length; i++) {
      let distance = above[i - 1] + (text[i - 1] === letter ? 0 : 1);
      distance = Math.min(distance, above[i] + 1, row[i - 1] + 1);
      const isSwapped = depth > 1 && i > 1 && letter === text[i - 2] && letterBefore === text[i - 1];
      if (isSwapped) distance = Math.min(distance, rows[depth - 2][i - 2] + 1);
      row[i] = distance;
      if (distance < closest) closest = distance;
    }
    return closest;
  }
}

function spell({ offsets, letters }: WordTable, word: number, length: number): string {
  return String.fromCharCode(...letters.subarray(offsets[word], offsets[word] + length));
}
