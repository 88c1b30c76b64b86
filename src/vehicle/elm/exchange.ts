/**
 * How an exchange with the adapter ended. Trip files store the index in this list, so the order is fixed.
 */
export const ELM_STATUS_CODES = [
  'ok',
  'no-data',
  'timeout',
  'unable-to-connect',
  'bus-error',
  'unknown-command',
  'stopped',
  'buffer-full',
  'parse-error',
  'other',
] as const;

export type ElmStatus = (typeof ELM_STATUS_CODES)[number];

/** One command and its answer. */
export interface ExchangeRecord {
  /** Empty for a bare line ending. */
  command: string;
  status: ElmStatus;
  /** The data lines, or the status lines when the answer held nothing else; none after a time-out. */
  lines: string[];
  /** Exactly what arrived: echo, line endings, NUL characters and prompt included. */
  raw: string;
  txUs: number;
  /** When the first text of the answer came, where the transport tells it. */
  rxFirstUs?: number;
  /** When the answer ended, or the time-out struck. */
  rxUs: number;
  /** The four poll fields are present on answers to polls of a known mode 01 PID. */
  pollPid?: number;
  pollBytes?: number[];
  pollEcu?: number;
  /** m/s for speed, rpm for engine speed, NaN otherwise. */
  pollValue?: number;
}

/** The order in which waiting work is served; lower first. */
export const Priority = { Control: 0, Rpm: 1, Speed: 2 } as const;
export type Priority = (typeof Priority)[keyof typeof Priority];

/** Sends one command; whoever holds one need not know about queues and locks. */
export type CommandSender = (
  command: string,
  options?: { timeoutMs?: number; priority?: Priority },
) => Promise<ExchangeRecord>;
