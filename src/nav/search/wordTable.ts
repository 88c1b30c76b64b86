import type { SearchFile } from './searchFile';
import type { Range } from './settlementLookup';
import { KINDS } from './streetKinds';

/** A word that everything bears would otherwise read the whole file. */
const MAX_POSTINGS = 60_000;

/** Sorts after every letter and digit. */
const AFTER_LETTERS = '\u007f';

/** The folded words of all names in byte order, and the entities listed under each. */
export class WordTable {
  /** Where each word begins in `letters`, and where the last one ends. */
  readonly offsets: Uint32Array;
  readonly letters: Uint8Array;
  /** The words that only tell the kind of a street or settlement, in order. */
  readonly kinds: number[];
  private readonly postingStarts: Uint32Array;

  constructor(private readonly file: SearchFile) {
    const { tokens, tokenOffsetsAt, tokenBlobAt, postingStartsAt } = file.header;
    this.offsets = file.numbers(tokenOffsetsAt, tokens + 1);
    checkOffsets(this.offsets);
    this.letters = file.read(tokenBlobAt, this.offsets[tokens]);
    this.postingStarts = file.numbers(postingStartsAt, tokens + 1);
    this.kinds = KINDS.flatMap(word => {
      const { from, to } = this.exactly(word);
      return from < to ? from : [];
    });
    this.kinds.sort((a, b) => a - b);
  }

  /** The first word that is not less than a text. */
  lowerBound(text: string): number {
    let low = 0;
    let high = this.offsets.length - 1;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.compare(middle, text) < 0) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /** The word itself, if it is listed. */
  exactly(text: string): Range {
    const from = this.lowerBound(text);
    const isListed = from < this.offsets.length - 1 && this.compare(from, text) === 0;
    return { from, to: isListed ? from + 1 : from };
  }

  has(text: string): boolean {
    const { from, to } = this.exactly(text);
    return from < to;
  }

  beginningWith(text: string): Range {
    return { from: this.lowerBound(text), to: this.endOf(text) };
  }

  /** The first word behind all that begin with a text. */
  endOf(beginning: string): number {
    return this.lowerBound(beginning + AFTER_LETTERS);
  }

  /** The first word behind all that share their first letters with one of them. */
  endOfAlike(word: number, letters: number): number {
    // Mostly there are few: so the steps begin small.
    let alike = word;
    let step = 1;
    while (alike + step < this.offsets.length - 1 && this.areAlike(word, alike + step, letters)) {
      alike += step;
      step *= 2;
    }
    let other = Math.min(alike + step, this.offsets.length - 1);
    while (other - alike > 1) {
      const middle = (alike + other) >> 1;
      if (this.areAlike(word, middle, letters)) alike = middle;
      else other = middle;
    }
    return other;
  }

  /** A word's first letters, all of them unless told otherwise. */
  spell(word: number, length = this.offsets[word + 1] - this.offsets[word]): string {
    const start = this.offsets[word];
    return String.fromCharCode(...this.letters.subarray(start, start + length));
  }

  private areAlike(a: number, b: number, count: number): boolean {
    const { offsets, letters } = this;
    if (offsets[b + 1] - offsets[b] < count) return false;
    // The last ones differ first.
    for (let i = count - 1; i >= 0; i--)
      if (letters[offsets[a] + i] !== letters[offsets[b] + i]) return false;
    return true;
  }

  /** The sorted ids of the entities under some words, or of as many as can be read. */
  entitiesOf(spans: Range[]): Uint32Array {
    const lists: Uint32Array[] = [];
    let left = MAX_POSTINGS;
    for (const { from, to } of spans) {
      const start = this.postingStarts[from];
      const count = Math.max(0, Math.min(this.postingStarts[to] - start, left));
      if (count > 0) lists.push(this.file.numbers(this.file.header.postingsAt + 4 * start, count));
      left -= count;
    }
    const isOneWord = spans.length === 1 && spans[0].to - spans[0].from === 1;
    return isOneWord ? lists[0] : sortedOnce(lists);
  }

  private compare(word: number, text: string): number {
    const start = this.offsets[word];
    const length = this.offsets[word + 1] - start;
    for (let i = 0; i < length && i < text.length; i++) {
      const difference = this.letters[start + i] - text.charCodeAt(i);
      if (difference !== 0) return difference;
    }
    return length - text.length;
  }
}

/** Throws when a word would end before it begins. Other damage only hides some words. */
function checkOffsets(offsets: Uint32Array): void {
  for (let word = 0; word + 1 < offsets.length; word++) {
    if (offsets[word] >= offsets[word + 1]) throw new Error(`search file, word ${word}: no letters`);
  }
}

function sortedOnce(lists: Uint32Array[]): Uint32Array {
  const all = new Uint32Array(lists.reduce((sum, list) => sum + list.length, 0));
  let length = 0;
  for (const list of lists) {
    all.set(list, length);
    length += list.length;
  }
  all.sort();
  let kept = 0;
  for (const id of all) if (kept === 0 || id !== all[kept - 1]) all[kept++] = id;
  return all.subarray(0, kept);
}
