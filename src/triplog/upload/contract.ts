/*
 * What app and upload server agree on. The server's side uses the same functions.
 */

/** The largest file sent in one request. */
export const MAX_UPLOAD_BYTES = 95_000_000;
/** A larger file goes up in parts of this size, the last one smaller. */
export const PART_BYTES = 50_000_000;
/** The largest log the server takes. */
export const MAX_LOG_BYTES = 2_000_000_000;

export const TRIP_FILE_RE = /^\d{8}-\d{6}_[a-z0-9]+(_manual)?\.ulg$/;
export const TESTER_NAME_RE = /^[a-z0-9][a-z0-9-]{0,31}$/;

/** Letters that cannot be mistaken for each other, so that a code can be read out. */
export const CONSONANTS = 'bcdfghjkmnprstvwz';
export const VOWELS = 'aeiou';
export const CODE_LENGTH = 15;
const GROUP_LENGTH = 5;
const ALPHABETS = [CONSONANTS, VOWELS, CONSONANTS, VOWELS, CONSONANTS];

export function partCount(size: number): number {
  return Math.max(1, Math.ceil(size / PART_BYTES));
}

/** Parts count from 1; any other number gives 0. */
export function partSize(size: number, part: number): number {
  const count = partCount(size);
  if (!Number.isInteger(part) || part < 1 || part > count) return 0;
  return part < count ? PART_BYTES : size - PART_BYTES * (count - 1);
}

/** The code's letters alone; null when this is none. */
export function normalizeCode(text: string): string | null {
  const code = text.toLowerCase().replaceAll(/[\s_.-]/g, '');
  const fits = [...code].every((letter, i) => alphabetAt(i).includes(letter));
  return code.length === CODE_LENGTH && fits ? code : null;
}

/** Three short words: "dufer-mokav-tinez". */
export function formatCode(code: string): string {
  return (code.match(new RegExp(`.{1,${GROUP_LENGTH}}`, 'g')) ?? []).join('-');
}

export function generateCode(randomBytes: (count: number) => Uint8Array): string {
  let batch = new Uint8Array(0);
  let used = 0;
  const nextByte = () => {
    if (used === batch.length) {
      batch = Uint8Array.from(randomBytes(2 * CODE_LENGTH));
      used = 0;
    }
    return batch[used++];
  };
  const letter = (alphabet: string) => {
    // The bytes above would make the first letters likelier.
    const limit = 256 - (256 % alphabet.length);
    let byte = nextByte();
    while (byte >= limit) byte = nextByte();
    return alphabet[byte % alphabet.length];
  };
  return Array.from({ length: CODE_LENGTH }, (_, i) => letter(alphabetAt(i))).join('');
}

export function testerKey(name: string): string {
  return `testers/${name}.json`;
}

/** Where the server keeps a log; the owner's own lie apart from the testers'. */
export function uploadKey(tester: { name: string; owner?: boolean }, fileName: string): string {
  return tester.owner ? `logs/${fileName}` : `logs/testers/${tester.name}/${fileName}`;
}

function alphabetAt(i: number): string {
  return ALPHABETS[i % GROUP_LENGTH];
}
