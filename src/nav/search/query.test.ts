/*
 * Runs tables of typed texts through the two parsers: parseQuery is compared by a one-line
 * rendering of its tokens and house number, splitEntrance by the text left over and the entrance
 * label.
 */
import { describe, expect, it } from 'vitest';
import { parseQuery, splitEntrance } from './query';

describe('parseQuery', () => {
  /** A word being typed ends in …, an optional one stands in brackets, that of the house after #. */
  const describeQuery = (text: string) => {
    const { tokens, house } = parseQuery(text);
    const words = tokens.map(token => {
      const word = `${token.house ? '#' : ''}${token.text}${token.prefix ? '…' : ''}`;
      return token.optional ? `(${word})` : word;
    });
    return `${words.join(' ')} | ${house}`;
  };

  // A blank at the end closes the last word, so its … goes. The last short word that begins with a
  // digit holds the house: 12 in "8 Березня 12", but not 380501234567, which exceeds ten
  // characters. Numbers alone give no house.
  it.each([
    ['Хрещатик 22', 'khreshchatyk #22… | 22'],
    ['Хрещатик 22 ', 'khreshchatyk #22 | 22'],
    ['вул. Хрещатик, 22/1', '(vul) khreshchatyk #22 #1… | 22/1'],
    ['ву', '(vu…) | null'],
    ['ву ', 'vu | null'],
    ['8 Березня 12', '8 bereznia #12… | 12'],
    ['22', '#22… | null'],
    ['103 22', '103 #22… | null'],
    ['Хрещатик 8 б', 'khreshchatyk #8 (#b…) | 8b'],
    ['Хрещатик 22 п', 'khreshchatyk #22 (p…) | 22'],
    ['8 б', '#8 (#b…) | null'],
    ['б 8', '(b) #8… | 8'],
    ['І Франка', '(i) franka… | null'],
    ['Щ.Ю.Гагаріна ', '(shch) (iu) haharina | null'],
    ['на Франка ', '(na) franka | null'],
    ['біля', 'bilia… | null'],
    ['380501234567 а', '380501234567 (a…) | null'],
  ])('%s', (text, expected) => {
    expect(describeQuery(text)).toBe(expected);
  });
});

describe('splitEntrance', () => {
  // An entrance needs a house before it: "Під'їзд 3" leaves nothing in front, and "22 3" has no
  // street, so both come back whole. A word just begun, as in "22 під", is dropped for a blank.
  it.each([
    ["Хрещатик 22 під'їзд 3", 'Хрещатик 22', '3'],
    ['Хрещатик 22 п3', 'Хрещатик 22', '3'],
    ['Хрещатик 22 3', 'Хрещатик 22', '3'],
    ["Хрещатик 22, 3-й під'їзд", 'Хрещатик 22,', '3'],
    ['Хрещатик 22 3й подъезд', 'Хрещатик 22', '3'],
    ['Хрещатик 22 entrance 2б', 'Хрещатик 22', '2b'],
    ['Хрещатик 22 під', 'Хрещатик 22 ', null],
    ["Хрещатик 22 під'їзд", 'Хрещатик 22 ', null],
    ['22 3', '22 3', null],
    ['Хрещатик 22 п', 'Хрещатик 22 п', null],
    ["Під'їзд 3", "Під'їзд 3", null],
    ['Підвальна 22', 'Підвальна 22', null],
  ])('%s', (text, rest, entrance) => {
    expect(splitEntrance(text)).toEqual({ rest, entrance });
  });
});
