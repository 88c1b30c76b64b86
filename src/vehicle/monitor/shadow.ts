import type { ExchangeRecord } from '../elm/exchange';
import { quoteShape, quoteText } from '../elm/quote';
import { compact } from '../elm/replies';
import type { IdleMonitor, RawSend } from '../elm/session';
import type { Clock } from '../linkClock';
import { CanMonitorCollector, type IdDigits } from './collector';
import { START_MONITOR } from './commands';
import { type Heard, tryReopening } from './filterTrial';
import type { CanFrame, CanShadowStatus, CanWindow } from './frames';
import { ReceiveFilter, type WriteNote } from './receiveFilter';

export interface CanShadowDeps {
  clock: Clock;
  writeRaw(text: string): Promise<void>;
  /** The wanted CAN ids. */
  ids: number[];
  idDigits: IdDigits;
  /** The ECU that polls are pinned to, or null. */
  pinnedEcu: number | null;
  /** Whether there is a bus to hear now. */
  awake(): boolean;
  /** Whether the last OBD speed was above 0: a standing car may be asleep, so its silence proves nothing. */
  moving(): boolean;
  onFrames(frames: CanFrame[]): void;
  onWindow(window: CanWindow): void;
  /** The window ended because the adapter's buffer was full. */
  onBufferFull?(window: CanWindow): void;
  /** A one-line note: without adapter text, and with it for the trip log. */
  onEvent(text: string, fullText: string): void;
  onStatus(status: CanShadowStatus): void;
  /** Told once. `frozen`: the adapter went silent after a stop. */
  onFailed(reason: string, frozen: boolean): void;
  selfTest?: boolean;
}

const MAX_SELF_ENDS = 3;
const MAX_STOP_FAILURES = 3;
const BUFFER_FULL_NOTED = 5;
const DEAF_LIMIT_US = 5_000_000;
const RETEST_AFTER_US = 60_000_000;

const TEST_LISTEN_MS = 250;
const TEST_STOP_MS = 700;

const STOP_WAIT_MS = { min: 200, max: 1000 };
/** The first stop waits this many times the slowest of the recent ones. */
const STOP_WAIT_FACTOR = 3;
const LATENCIES_TO_ADAPT = 30;
const LATENCIES_KEPT = 100;

/** Commands of others that undo the listening setup. */
const RECONFIGURES = /^AT(?:CRA|CF|CM|SP|TP)|^AT(?:AR|Z|WS|D|H0|H1)$|^ST(?!I$)/;

interface OpenWindow {
  collector: CanMonitorCollector;
  startUs: number;
  reopen: CanWindow['reopen'];
  frames: number;
  other: number;
  chars: number;
}

/**
 * Listens to the car's CAN bus through an STN chip whenever the session has nothing to send. Each stretch is a
 * window: the receive filter is opened, the monitor runs, and before the next command it is stopped and the
 * filter pinned to the polled ECU again.
 */
export class CanShadow implements IdleMonitor {
  /** The monitor runs, for a window or for the filter test. */
  private live = false;
  /** The monitor ended by itself, so the filter is still open for everything. */
  private pinDue = false;
  /** The shadow itself is sending; its own commands must not undo its setup. */
  private own = false;
  private disabled = false;
  private failure: string | null = null;

  private window: OpenWindow | null = null;
  /** The collector of a listen of the filter test. */
  private testCollector: CanMonitorCollector | null = null;
  private waiting: CanFrame[] = [];
  private readonly ids: Set<number>;
  private readonly filter: ReceiveFilter;

  private frames = 0;
  private windows = 0;
  private garbled = 0;
  private selfEnds = 0;
  private bufferFulls = 0;
  private stopFailures = 0;
  private deafUs = 0;
  private lastTextUs = -Infinity;
  private stopLatenciesMs: number[] = [];
  /** Null until the filter test ran. */
  private testedUs: number | null = null;
  private testInconclusive = false;

  constructor(private readonly deps: CanShadowDeps) {
    this.ids = new Set(deps.ids);
    this.filter = new ReceiveFilter({ ...deps, ids: this.ids }, this.note, reason => this.fail(reason));
  }

  get running(): boolean {
    return this.live || this.pinDue;
  }

  get status(): CanShadowStatus {
    const { frames, windows, garbled, failure } = this;
    const state = failure !== null ? 'failed' : this.live ? 'listening' : 'waiting';
    return { state, frames, windows, garbled, failure };
  }

  wanted(): boolean {
    return !this.disabled && this.failure === null && this.deps.awake();
  }

  /** Retires the shadow; a window still open is closed by the session's next command. */
  disable(): void {
    this.disabled = true;
  }

  async start(rawSend: RawSend): Promise<void> {
    this.own = true;
    try {
      if (!this.filter.configured && !(await this.filter.setUp(rawSend, true))) return;
      if (this.deps.selfTest !== false && this.testedUs === null && !(await this.testFilter(rawSend))) return;
      const reopen = this.filter.pinned ? await this.filter.reopen(rawSend) : 'open';
      if (!reopen) return;
      this.openWindow(reopen);
      await this.startMonitor();
      this.deps.onStatus(this.status);
    } catch (error) {
      this.live = false;
      this.window = null;
      throw error;
    } finally {
      this.own = false;
    }
  }

  async stop(rawSend: RawSend): Promise<void> {
    if (!this.running) return;
    this.own = true;
    try {
      if (this.live) await this.stopMonitor(rawSend);
      else await this.filter.pin(rawSend);
    } finally {
      this.live = false;
      this.pinDue = false;
      this.own = false;
    }
  }

  /** The adapter's text while the monitor runs. */
  onText(text: string, rxUs: number): void {
    if (!this.live) return;
    this.lastTextUs = rxUs;
    if (this.testCollector) {
      this.testCollector.push(text, rxUs);
      return;
    }
    if (!this.window) return;
    this.takeText(text, rxUs);
    if (!text.includes('>')) return;

    this.live = false;
    this.pinDue = true;
    const window = this.closeWindow(rxUs, { endedItself: true });
    if (!window) return;
    if (window.bufferFull > 0) this.onBufferFull(window);
    else if (++this.selfEnds >= MAX_SELF_ENDS)
      this.fail(`the monitor ended by itself ${this.selfEnds} times`);
    else this.note(quote => `the monitor ended by itself (${this.selfEnds}): ${quote(text.slice(-60))}`);
  }

  /** Every exchange of the session: another party may have changed what listening relies on. */
  onExchange(record: ExchangeRecord): void {
    if (!this.own && RECONFIGURES.test(compact(record.command))) this.filter.configured = false;
  }

  /** Fails once the shadow was replaced: nobody would stop its monitor, and its successor waits. */
  private async startMonitor(): Promise<void> {
    if (this.disabled) throw new Error('the shadow was replaced');
    this.live = true;
    await this.deps.writeRaw(START_MONITOR);
  }

  private openWindow(reopen: CanWindow['reopen']): void {
    const collector = new CanMonitorCollector(this.deps.idDigits, frame => {
      if (this.ids.has(frame.id)) this.waiting.push(frame);
      else window.other++;
    });
    const startUs = this.deps.clock.nowUs();
    const window: OpenWindow = { collector, startUs, reopen, frames: 0, other: 0, chars: 0 };
    this.window = window;
  }

  private takeText(text: string, rxUs: number): void {
    if (!this.window) return;
    this.window.chars += text.length;
    this.window.collector.push(text, rxUs);
    this.handOn(this.window);
  }

  private handOn(window: OpenWindow): void {
    if (this.waiting.length === 0) return;
    const frames = this.waiting;
    this.waiting = [];
    window.frames += frames.length;
    this.deps.onFrames(frames);
  }

  private async stopMonitor(rawSend: RawSend): Promise<void> {
    const stopUs = this.deps.clock.nowUs();
    const take = (answer: ExchangeRecord) => this.takeText(answer.raw, Math.min(answer.rxUs, stopUs));
    let answer = await rawSend('', this.firstStopWaitMs(), this.filter.logsRoutine('stop'));
    let silent = answer.raw === '';
    const stopRetried = answer.status === 'timeout';
    take(answer);
    if (stopRetried) {
      answer = await rawSend('', STOP_WAIT_MS.max, true);
      silent &&= answer.raw === '';
      take(answer);
    }
    this.live = false;

    const stopped = answer.status !== 'timeout';
    const stopMs = stopped ? Math.round((answer.rxUs - stopUs) / 1000) : null;
    if (stopMs !== null && !stopRetried) {
      this.stopLatenciesMs.push(stopMs);
      if (this.stopLatenciesMs.length > LATENCIES_KEPT) this.stopLatenciesMs.shift();
    }
    const window = this.closeWindow(stopUs, { stopMs, stopRetried });

    if (!stopped && silent && window) {
      this.fail(this.frozenText(window), true);
      return;
    }
    if (!stopped) {
      this.note(quote => `stop: no prompt, ${quote(answer.raw)}`);
      if (++this.stopFailures >= MAX_STOP_FAILURES) {
        this.fail(`no prompt after stopping the monitor ${this.stopFailures} times`);
      }
    }
    await this.filter.pin(rawSend);
  }

  private firstStopWaitMs(): number {
    if (this.stopLatenciesMs.length < LATENCIES_TO_ADAPT) return STOP_WAIT_MS.max;
    const waitMs = STOP_WAIT_FACTOR * Math.max(...this.stopLatenciesMs);
    return Math.min(STOP_WAIT_MS.max, Math.max(STOP_WAIT_MS.min, waitMs));
  }

  private frozenText({ startUs, endUs, frames, bytes }: CanWindow): string {
    const lastOutputMs = Math.round((endUs - Math.max(this.lastTextUs, startUs)) / 1000);
    return (
      `no answer at all after stopping the monitor (window ${Math.round((endUs - startUs) / 1000)} ms, ` +
      `${frames} frames, ${bytes} bytes, last output ${lastOutputMs} ms before the stop)`
    );
  }

  private closeWindow(
    endUs: number,
    end: { endedItself?: boolean; stopMs?: number | null; stopRetried?: boolean },
  ): CanWindow | null {
    const open = this.window;
    if (!open) return null;
    open.collector.end(endUs);
    this.handOn(open);
    this.window = null;
    this.filter.provenByWindow = true;
    this.frames += open.frames;
    this.garbled += open.other;
    this.windows++;

    const { endedItself = false, stopMs = null, stopRetried = false } = end;
    const closed: CanWindow = {
      startUs: open.startUs,
      endUs,
      frames: open.frames,
      endedItself,
      bufferFull: open.collector.bufferFullCount,
      bytes: open.chars,
      other: open.other,
      stopMs,
      stopRetried,
      reopen: open.reopen,
    };
    this.deps.onWindow(closed);
    this.deps.onStatus(this.status);
    this.judgeHearing(closed);
    if (this.testInconclusive && this.testedUs !== null && endUs - this.testedUs >= RETEST_AFTER_US) {
      this.testedUs = null;
    }
    return closed;
  }

  /** A filter that lets nothing wanted through while the car drives was not really opened. */
  private judgeHearing(window: CanWindow): void {
    if (window.frames > 0 || this.disabled) {
      this.deafUs = 0;
    } else if (this.deps.moving()) {
      this.deafUs += window.endUs - window.startUs;
      if (this.deafUs < DEAF_LIMIT_US) return;
      this.deafUs = 0;
      const seconds = DEAF_LIMIT_US / 1_000_000;
      this.filter.nextMethod(
        `${seconds} s of listening heard none of the ids after ${this.filter.methodName()}`,
      );
    }
  }

  private onBufferFull(window: CanWindow): void {
    if (++this.bufferFulls <= BUFFER_FULL_NOTED) {
      const windowUs = Math.max(1, window.endUs - window.startUs);
      const seconds = (windowUs / 1_000_000).toFixed(1);
      const rate = ((window.bytes / windowUs) * 1000).toFixed(1);
      this.note(() => `buffer full (${this.bufferFulls}) after ${seconds} s at ${rate} KB/s`);
    }
    this.deps.onBufferFull?.(window);
  }

  /** False when the adapter could not be set up again. */
  private async testFilter(rawSend: RawSend): Promise<boolean> {
    this.testedUs = this.deps.clock.nowUs();
    const verdict = await tryReopening(this.filter, rawSend, () => this.listenBriefly(rawSend), this.note);
    this.testInconclusive = verdict === 'no-verdict';
    return verdict !== 'failed';
  }

  private async listenBriefly(rawSend: RawSend): Promise<Heard> {
    const heard: Heard = { wanted: 0, other: 0, stopped: false };
    const collector = new CanMonitorCollector(this.deps.idDigits, frame => {
      if (this.ids.has(frame.id)) heard.wanted++;
      else heard.other++;
    });
    this.testCollector = collector;
    try {
      await this.startMonitor();
      await this.deps.clock.sleep(TEST_LISTEN_MS);
      for (let attempt = 0; attempt < 2 && !heard.stopped; attempt++) {
        const answer = await rawSend('', TEST_STOP_MS, true);
        collector.push(answer.raw, answer.rxUs);
        heard.stopped = answer.status !== 'timeout';
      }
      collector.end(this.deps.clock.nowUs());
      return heard;
    } finally {
      this.testCollector = null;
      this.live = false;
    }
  }

  private readonly note: WriteNote = write => this.deps.onEvent(write(quoteShape), write(quoteText));

  private fail(reason: string, frozen = false): void {
    if (this.failure !== null) return;
    this.failure = reason;
    this.note(() => `off: ${reason}`);
    this.deps.onStatus(this.status);
    this.deps.onFailed(reason, frozen);
  }
}
