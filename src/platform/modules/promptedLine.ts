import type { Unsubscribe } from '../emitter';
import { LinkFailure } from './vehicleLinkTypes';

/** What the device at the other end says when it is ready for the next command. */
const PROMPT = '>';
/** Some say it twice. An answer without a word is then the end of the one before, and the real one comes soon. */
const WORDLESS_MS = 500;

export interface LineAnswer {
  raw: string;
  status: 'ok' | 'timeout';
  txUs: number;
  rxUs: number;
}

interface Exchange {
  command: string;
  raw: string;
  dueUs: number;
  finish(status: LineAnswer['status']): void;
  fail(error: unknown): void;
}

export interface LineEnds {
  nowUs(): number;
  /** Runs it after that many milliseconds, unless it is called off. */
  after(ms: number, run: () => void): Unsubscribe;
  write(text: string): Promise<void>;
  /** What the device says without being asked. */
  onText(text: string, rxUs: number): void;
}

/** Tells a device's answers apart by the prompt that ends each of them. */
export class PromptedLine {
  private exchange: Exchange | null = null;

  constructor(private readonly ends: LineEnds) {}

  /** One command and its answer; a missing prompt is a time-out with whatever came. */
  transact(command: string, timeoutMs: number): Promise<LineAnswer> {
    const { nowUs, after, write } = this.ends;
    return new Promise((resolve, reject) => {
      const txUs = nowUs();
      const callOff = after(timeoutMs, () => exchange.finish('timeout'));
      const settle = () => {
        callOff();
        if (this.exchange === exchange) this.exchange = null;
      };
      const exchange: Exchange = {
        command,
        raw: '',
        dueUs: txUs + timeoutMs * 1000,
        finish(status) {
          settle();
          resolve({ raw: exchange.raw, status, txUs, rxUs: nowUs() });
        },
        fail(error) {
          settle();
          reject(error);
        },
      };
      this.exchange = exchange;
      write(`${command}\r`).catch(exchange.fail);
    });
  }

  /** To be called with all that the device says. */
  receive(text: string): void {
    const { nowUs, after, onText } = this.ends;
    const rxUs = nowUs();
    const { exchange } = this;
    if (!exchange) {
      onText(text, rxUs);
      return;
    }
    const end = text.indexOf(PROMPT) + 1;
    exchange.raw += end > 0 ? text.slice(0, end) : text;
    if (end === 0) return;
    if (exchange.command !== '' && isWordless(exchange.raw)) {
      after(WORDLESS_MS, () => {
        if (isWordless(exchange.raw)) exchange.finish('ok');
      });
    } else {
      // After a sleep of the phone it may come before the timer that was due long ago.
      exchange.finish(rxUs <= exchange.dueUs ? 'ok' : 'timeout');
    }
    if (end < text.length) this.receive(text.slice(end));
  }

  /** The link is gone; an exchange under way fails. */
  drop(reason: string): void {
    this.exchange?.fail(new LinkFailure('link-lost', reason));
  }
}

/** Whether the text is nothing but prompts and line ends. */
export function isWordless(text: string): boolean {
  return !/[^\s\0>]/.test(text);
}
