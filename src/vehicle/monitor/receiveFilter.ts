import type { Quote } from '../elm/quote';
import type { RawSend } from '../elm/session';
import { hex } from '../hex';
import type { IdDigits } from './collector';
import { idFilter, MONITOR_COMMAND_TIMEOUT_MS, setUpMonitor } from './commands';

/**
 * Ways to open the receive filter again after it was pinned to the polled ECU, the quickest first. Adapters
 * differ in which of them works.
 */
export const REOPEN_METHODS = ['bare', 'wildcard', 'setup'] as const;
export type ReopenMethod = (typeof REOPEN_METHODS)[number];

const ROUTINE_COMMANDS_LOGGED = 3;
const WRONG_ANSWERS_NOTED = 30;

/** Writes one note; adapter text in it goes through `quote`. */
export type WriteNote = (write: (quote: Quote) => string) => void;

/**
 * The adapter's receive filter, which polls need pinned to one ECU and listening needs open. Knows what the
 * adapter is set to and keeps the way of reopening that works.
 */
export class ReceiveFilter {
  /** The listening setup is in force; others' commands can undo it. */
  configured = false;
  pinned = false;
  method: ReopenMethod = 'bare';
  /** Until the first window has closed, every setup is worth a note. */
  provenByWindow = false;

  private readonly logged = new Map<string, number>();
  private wrongAnswers = 0;
  /** Setups and reopenings in a row that ended without an answer. */
  private silences = 0;

  constructor(
    private readonly setting: { ids: Iterable<number>; idDigits: IdDigits; pinnedEcu: number | null },
    private readonly note: WriteNote,
    /** Listening cannot go on. */
    private readonly fail: (reason: string) => void,
  ) {}

  /** False when the adapter refused a filter. */
  async setUp(rawSend: RawSend, withCounters = false): Promise<boolean> {
    const { idDigits } = this.setting;
    const ids = [...this.setting.ids];
    let isAnswered = true;
    const ask = async (command: string) => {
      const answer = await rawSend(command, MONITOR_COMMAND_TIMEOUT_MS, true);
      isAnswered = answer.status !== 'timeout';
      return answer;
    };
    const refused = await setUpMonitor(
      ask,
      ids.map(id => idFilter(id, idDigits)),
    );
    if (refused) {
      if (!isAnswered && this.isHeldUp()) return false;
      this.fail(`pass filter ${refused} refused`);
      return false;
    }
    // The bus counters are of use to whoever reads the trip log.
    if (withCounters) await ask('ATCS');
    if (!this.provenByWindow) this.note(() => `set up: ${ids.length} ids`);
    this.pinned = false;
    this.configured = true;
    this.silences = 0;
    return true;
  }

  /** Opens the pinned filter by the method that works, or the next ones; null when none is left. */
  async reopen(rawSend: RawSend): Promise<ReopenMethod | null> {
    while (this.method !== 'setup') {
      const method = this.method;
      const command = this.command(method);
      const answer = await rawSend(command, MONITOR_COMMAND_TIMEOUT_MS, this.logsRoutine(method));
      if (answer.status === 'ok') {
        this.pinned = false;
        return method;
      }
      this.noteWrongAnswer(command, answer.raw);
      if (answer.status === 'timeout' && this.isHeldUp()) return null;
      if (!this.nextMethod(`${command} refused`)) return null;
    }
    return (await this.setUp(rawSend)) ? 'setup' : null;
  }

  /** Polls need only the one ECU's answers, and soon. */
  async pin(rawSend: RawSend, log = this.logsRoutine('pin')): Promise<void> {
    const { pinnedEcu, idDigits } = this.setting;
    const anyEcu = idDigits === 3 ? '7EX' : '18DAF1XX';
    const command = `ATCRA${pinnedEcu === null ? anyEcu : hex(pinnedEcu, idDigits)}`;
    const answer = await rawSend(command, MONITOR_COMMAND_TIMEOUT_MS, log);
    if (answer.status === 'ok') this.pinned = true;
    else this.noteWrongAnswer(command, answer.raw);
  }

  /** Gives up on the current method; false when it was the last. */
  nextMethod(reason: string): boolean {
    const next = REOPEN_METHODS[REOPEN_METHODS.indexOf(this.method) + 1];
    if (!next) {
      this.fail(reason);
      return false;
    }
    this.method = next;
    this.note(() => `${reason}: the filter opens by ${this.methodName()} from now on`);
    return true;
  }

  methodName(method = this.method): string {
    return method === 'setup' ? 'a full setup' : this.command(method);
  }

  command(method: 'bare' | 'wildcard'): string {
    return method === 'bare' ? 'ATCRA' : `ATCRA${'X'.repeat(this.setting.idDigits)}`;
  }

  /** Routine commands go by several times a second: the log gets the first few of each kind. */
  logsRoutine(kind: string): boolean {
    const count = (this.logged.get(kind) ?? 0) + 1;
    this.logged.set(kind, count);
    return count <= ROUTINE_COMMANDS_LOGGED;
  }

  /** One missing answer is the radio's doing rather than a refusal: the next start sets all up again. */
  private isHeldUp(): boolean {
    this.configured = false;
    return ++this.silences === 1;
  }

  private noteWrongAnswer(command: string, raw: string): void {
    if (++this.wrongAnswers <= WRONG_ANSWERS_NOTED) this.note(quote => `${command} answered ${quote(raw)}`);
  }
}
