import type { ElmStatus } from './exchange';

export interface ParsedReply {
  status: ElmStatus;
  lines: string[];
}

/** Without white space and in upper case: adapters differ in both. */
export function compact(text: string): string {
  return text.replace(/\s+/g, '').toUpperCase();
}

export function splitLines(raw: string): string[] {
  const lines: string[] = [];
  for (const piece of raw.replaceAll('\0', '').split(/[\r\n]+/)) {
    const line = piece.replaceAll('>', '').trim();
    if (line) lines.push(line);
  }
  return lines;
}

/** What adapters print while they look for the car's protocol. */
const PROGRESS = /^(?:SEARCHING\.*|BUS\s*INIT\s*:?\s*\.*\s*(?:OK)?)$/i;

/** First match wins. */
const STATUS_LINES: [RegExp, ElmStatus][] = [
  [/^NO DATA$/i, 'no-data'],
  [/UNABLE TO CONNECT/i, 'unable-to-connect'],
  [/^STOPPED$/i, 'stopped'],
  [/^BUFFER FULL$/i, 'buffer-full'],
  [/^\?$/, 'unknown-command'],
  [/CAN ERROR|BUS ERROR|BUS BUSY|FB ERROR|DATA ERROR|<RX ERROR/i, 'bus-error'],
  [/^ERR\d\d|BUS INIT:.*ERROR|^LV RESET$|^ACT ALERT$/i, 'bus-error'],
];

/**
 * Tells data from trouble. A status line beside data lines is dropped: one ECU answered, another did not.
 * "OK" is data, and an empty answer is "ok" without lines.
 */
export function parseResponse(command: string, raw: string): ParsedReply {
  const lines = splitLines(raw);
  const echo = compact(command);
  if (echo && lines.length > 0 && compact(lines[0]) === echo) lines.shift();

  const data: string[] = [];
  const rest: string[] = [];
  let status: ElmStatus | null = null;
  for (const line of lines) {
    if (PROGRESS.test(line)) continue;
    rest.push(line);
    const match = STATUS_LINES.find(([pattern]) => pattern.test(line));
    if (!match) data.push(line);
    else status ??= match[1];
  }
  return data.length > 0 || status === null ? { status: 'ok', lines: data } : { status, lines: rest };
}

/** "ELM327 v1.5", or null. */
export function parseElmVersion(lines: string[]): string | null {
  return firstMatch(lines, /ELM\s*327\s*v?\s*(\d+(?:\.[0-9a-z]+)?)/i, version => `ELM327 v${version}`);
}

/** Volts, or null. */
export function parseVoltage(lines: string[]): number | null {
  return firstMatch(lines, /(\d{1,2}(?:\.\d+)?)\s*V/i, Number);
}

/** 0 to 12, or null. A leading "A" says that the adapter found the protocol by itself. */
export function parseProtocolNumber(lines: string[]): number | null {
  const digit = /^A?([0-9A-C])$/.exec(compact(lines[0] ?? ''))?.[1];
  return digit === undefined ? null : Number.parseInt(digit, 16);
}

function firstMatch<T>(lines: string[], pattern: RegExp, read: (text: string) => T): T | null {
  for (const line of lines) {
    const text = pattern.exec(line)?.[1];
    if (text !== undefined) return read(text);
  }
  return null;
}
