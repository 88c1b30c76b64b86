import type { CanFrame } from './frames';

/** Adapters print an 11-bit id with 3 hex digits, a 29-bit id with 8. */
export type IdDigits = 3 | 8;

/** What one timed period of listening heard. */
export interface CanSurvey {
  idDigits: IdDigits;
  /** One entry per id, rising. */
  ids: {
    id: number;
    count: number;
    hz: number;
    /** The distinct data lengths, rising. */
    lengths: number[];
    /** The last data. */
    last: number[];
  }[];
  frames: number;
  durationMs: number;
  /** Characters of monitor text. */
  chars: number;
  /** Lines that reported the adapter's buffer full. */
  bufferFull: number;
  /** Lines that were nothing known. */
  other: number;
}

interface IdCounts {
  count: number;
  /** Bit n: n data bytes were seen. */
  lengthBits: number;
  last: number[];
}

/** Turns the text of one period of listening into frames and counts, each line as soon as it is whole. */
export class CanMonitorCollector {
  private pending = '';
  private frames = 0;
  private chars = 0;
  private bufferFull = 0;
  private other = 0;
  private readonly ids = new Map<number, IdCounts>();

  constructor(
    private readonly idDigits: IdDigits,
    private readonly onFrame: (frame: CanFrame) => void = () => {},
  ) {}

  get frameCount(): number {
    return this.frames;
  }

  get bufferFullCount(): number {
    return this.bufferFull;
  }

  /** A piece of text as it came; a line cut in two is stamped with the time of its end. */
  push(text: string, rxUs: number): void {
    this.chars += text.length;
    const all = this.pending + text;
    let start = 0;
    for (let i = this.pending.length; i < all.length; i++) {
      const code = all.charCodeAt(i);
      if (code !== 13 && code !== 10) continue;
      if (i > start) this.takeLine(all.slice(start, i), rxUs);
      start = i + 1;
    }
    this.pending = all.slice(start);
  }

  /** The rest without a line end counts as a line; the prompt does not. */
  end(rxUs: number): void {
    const rest = this.pending.replaceAll('>', '');
    this.pending = '';
    this.takeLine(rest, rxUs);
  }

  survey(durationMs: number): CanSurvey {
    const ids = [...this.ids]
      .sort(([a], [b]) => a - b)
      .map(([id, { count, lengthBits, last }]) => ({
        id,
        count,
        hz: perSecond(count, durationMs),
        lengths: [0, 1, 2, 3, 4, 5, 6, 7, 8].filter(length => lengthBits & (1 << length)),
        last,
      }));
    const { idDigits, frames, chars, bufferFull, other } = this;
    return { idDigits, ids, frames, durationMs, chars, bufferFull, other };
  }

  private takeLine(line: string, rxUs: number): void {
    const frame = parseMonitorLine(line, this.idDigits);
    if (frame) {
      const { id, data } = frame;
      this.frames++;
      const counts = this.ids.get(id);
      if (counts) {
        counts.count++;
        counts.lengthBits |= 1 << data.length;
        counts.last = data;
      } else {
        this.ids.set(id, { count: 1, lengthBits: 1 << data.length, last: data });
      }
      this.onFrame({ id, data, rxUs });
      return;
    }
    const text = line.trim();
    if (text === '' || text === 'STOPPED') return;
    if (/BUFFER\s*FULL/i.test(text)) this.bufferFull++;
    else this.other++;
  }
}

/** A frame is the id and up to 8 whole bytes, in hex, with or without blanks. */
export function parseMonitorLine(line: string, idDigits: IdDigits): { id: number; data: number[] } | null {
  let id = 0;
  let digits = 0;
  let high = 0;
  const data: number[] = [];
  for (let i = 0; i < line.length; i++) {
    const code = line.charCodeAt(i);
    if (code === 32 || code === 9) continue;
    const digit = hexDigit(code);
    if (digit < 0) return null;
    // Not by shifting: an id of 8 digits may not fit a signed number.
    if (digits < idDigits) id = id * 16 + digit;
    else if ((digits - idDigits) % 2 === 0) high = digit;
    else data.push(high * 16 + digit);
    digits++;
  }
  const rest = digits - idDigits;
  return rest >= 0 && rest <= 16 && rest % 2 === 0 ? { id, data } : null;
}

function hexDigit(code: number): number {
  if (code >= 48 && code <= 57) return code - 48;
  const letter = code | 32;
  return letter >= 97 && letter <= 102 ? letter - 87 : -1;
}

export function perSecond(count: number, durationMs: number): number {
  return durationMs > 0 ? (count * 1000) / durationMs : 0;
}
