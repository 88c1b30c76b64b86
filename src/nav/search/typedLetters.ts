import { LATIN_LETTERS } from './fold';

/** Letters that one key types and several Latin letters spell: zh, kh, shch and the like. */
const LONG_LETTERS = Object.values(LATIN_LETTERS).filter(spelled => spelled.length > 1);
const PAIRS = new Set(LONG_LETTERS.filter(({ length }) => length === 2).map(pairOf));
const FIRST_LETTERS = new Set(LONG_LETTERS.map(spelled => spelled.charCodeAt(0)));
const [SH, CH] = ['sh', 'ch'].map(pairOf);

const [NONE, SHORT, PAIR, SHCH] = [[], [1], [1, 2], [1, 2, 4]];

/** The lengths of the letters that may end before a place of a folded word, in character codes. */
export function lengthsAt(word: ArrayLike<number>, start: number, end: number): readonly number[] {
  if (end === start) return NONE;
  if (end - start < 2 || !PAIRS.has(pairAt(word, end))) return SHORT;
  const isShch = pairAt(word, end) === CH && end - start >= 4 && pairAt(word, end - 2) === SH;
  return isShch ? SHCH : PAIR;
}

/** With how many keys a folded word is typed at least. */
export function countTyped(word: ArrayLike<number>): number {
  let count = 0;
  for (let end = word.length; end > 0; end -= lengthsAt(word, 0, end).at(-1)!) count++;
  return count;
}

/** How far back the letter may have begun that goes on behind a place of a folded word. */
export function begunAt(word: ArrayLike<number>, start: number, end: number): number {
  if (end - start >= 2 && pairAt(word, end) === SH) return 2;
  if (!FIRST_LETTERS.has(word[end - 1])) return 0;
  return end - start >= 3 && pairAt(word, end - 1) === SH ? 3 : 1;
}

function pairAt(word: ArrayLike<number>, end: number): number {
  return (word[end - 2] << 8) | word[end - 1];
}

function pairOf(letters: string): number {
  return (letters.charCodeAt(0) << 8) | letters.charCodeAt(1);
}
