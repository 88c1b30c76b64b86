import { compact } from '../elm/replies';
import { hex, hexBytes } from '../hex';

/** One ECU's answer to a mode 01 request. */
export interface EcuAnswer {
  /** Null when the line had no header. */
  ecu: number | null;
  /** The data after the PID. */
  bytes: number[];
}

/** Digits before the data, by header, and which of them name the ECU. Tried in this order. */
const HEADERS = [
  { skip: 0, ecu: null }, // headers off: 41 0D 32
  { skip: 5, ecu: [0, 3] }, // 11-bit CAN id and length: 7E8 03 41 0D 32
  { skip: 10, ecu: [0, 8] }, // 29-bit CAN id and length: 18 DA F1 10 03 41 0D 32
  { skip: 6, ecu: [4, 6] }, // older protocols: 48 6B 10 41 0D 32 and a checksum
] as const;

/**
 * The answers to a PID whose data is `length` bytes long, with or without headers, in line order. Messages of the car's
 * bus can come in between: theirs are whole bytes only behind a header of their own.
 */
export function parseMode01(lines: string[], pid: number, length: number): EcuAnswer[] {
  const marker = `41${hex(pid, 2)}`;
  const answers: EcuAnswer[] = [];
  for (const line of lines) {
    const text = compact(line);
    if (!/^[0-9A-F]+$/.test(text)) continue;
    const header = HEADERS.find(({ skip }) => {
      const digits = text.length - skip;
      return digits % 2 === 0 && digits >= 4 + 2 * length && text.startsWith(marker, skip);
    });
    if (!header) continue;
    const start = header.skip + 4;
    answers.push({
      ecu: header.ecu && Number.parseInt(text.slice(...header.ecu), 16),
      bytes: hexBytes(text.slice(start, start + 2 * length)),
    });
  }
  return answers;
}

/** The ECUs that gave their address, in order of appearance. */
export function respondingEcus(answers: EcuAnswer[]): number[] {
  return [...new Set(answers.map(answer => answer.ecu).filter(ecu => ecu !== null))];
}

/** The VIN in an answer to mode 09 PID 02, or null. */
export function parseVin(lines: string[]): string | null {
  const numbered = numberedMessages(lines);
  const messages = numbered ?? headerMessages(lines);
  if (messages) {
    for (const message of messages) {
      const at = message.indexOf('4902');
      // Four digits of mode and PID, two of the message count.
      const vin = at >= 0 ? vinOf(message.slice(at + 6)) : null;
      if (vin) return vin;
    }
    return null;
  }
  // Older protocols: four characters a line, behind them a checksum when headers are on.
  const parts = lines.map(line => /4902..(.{8})/.exec(compact(line))?.[1] ?? '');
  return vinOf(parts.join(''));
}

/**
 * Messages whose lines the adapter numbered (0:, 1:, 2:), headers off. When several ECUs answer, their lines
 * come interleaved; the second line with a number then belongs to the second message.
 */
function numberedMessages(lines: string[]): string[] | null {
  const messages: string[] = [];
  const seen = new Map<string, number>();
  for (const line of lines) {
    const match = /^(?:[0-9A-F]{3}\s*)?([0-9A-F])\s*:(.*)$/i.exec(line.trim());
    if (!match) continue;
    const number = match[1].toUpperCase();
    const message = seen.get(number) ?? 0;
    seen.set(number, message + 1);
    messages[message] = (messages[message] ?? '') + compact(match[2]);
  }
  return messages.length > 0 ? messages : null;
}

/** Messages cut into CAN frames, headers on: one per answering ECU. Null when any line is no such frame. */
function headerMessages(lines: string[]): string[] | null {
  const byId = new Map<string, string>();
  for (const line of lines) {
    const frame = /^(7E[89A-F]|18DAF1[0-9A-F]{2})((?:[0-9A-F]{2})+)$/.exec(compact(line));
    if (!frame) return null;
    const [, id, data] = frame;
    // The first frame of a longer message has two control bytes, every other frame one.
    const text = data.slice(data.startsWith('1') ? 4 : 2);
    byId.set(id, (byId.get(id) ?? '') + text);
  }
  return byId.size > 0 ? [...byId.values()] : null;
}

/** The last 17 capitals and digits; everything else is filling. */
function vinOf(digits: string): string | null {
  const text = hexBytes(digits)
    .map(code => String.fromCharCode(code))
    .filter(char => /[0-9A-Z]/.test(char))
    .join('');
  return text.length >= 17 ? text.slice(-17) : null;
}
