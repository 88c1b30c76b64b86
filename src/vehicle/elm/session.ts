import { Emitter } from '../../platform/emitter';
import type { LinkTransport, TransportReply } from '../adapters/linkTransport';
import { type Clock, Waits } from '../linkClock';
import { type CommandSender, type ExchangeRecord, Priority } from './exchange';
import { parseResponse } from './replies';

export const DEFAULT_TIMEOUT_MS = 2000;

/** Ends what the adapter may still be at. */
const FLUSH_TIMEOUT_MS = 500;
/** A line that was quiet for so long holds no more answers. The last may be to a bare line end, which asks the car again. */
const QUIET_MS = 250;
/** A line that does not fall quiet in so many such times is used all the same. */
const QUIET_TRIES = 4;

export class SessionClosedError extends Error {
  constructor() {
    super('ELM327 session closed');
    this.name = 'SessionClosedError';
  }
}

/** One exchange past the queue; listeners hear of it only when `log` is set. */
export type RawSend = (command: string, timeoutMs: number, log?: boolean) => Promise<ExchangeRecord>;

/** Something that uses the adapter whenever nobody else does. */
export interface IdleMonitor {
  /** True while it holds the adapter, and must be stopped before any command. */
  readonly running: boolean;
  wanted(): boolean;
  start(rawSend: RawSend): Promise<void>;
  stop(rawSend: RawSend): Promise<void>;
}

/** What waits is served by priority, then by age. */
interface Waiting {
  priority: Priority;
  seq: number;
}

interface QueuedCommand extends Waiting {
  command: string;
  timeoutMs: number;
  /** The lock holder's token, or null for everybody else. */
  owner: object | null;
  resolve(record: ExchangeRecord): void;
  reject(error: unknown): void;
}

interface LockRequest extends Waiting {
  owner: object;
  grant(): void;
  refuse(error: unknown): void;
}

/**
 * All traffic with one adapter. An ELM327 takes one command at a time, so commands queue by priority;
 * `exclusive` keeps a sequence of them together, and between commands an idle monitor may listen.
 */
export class Elm327Session {
  readonly exchanges = new Emitter<[ExchangeRecord]>();

  private queue: QueuedCommand[] = [];
  private lockRequests: LockRequest[] = [];
  private lockOwner: object | null = null;
  private seq = 0;
  private busy = false;
  private closed = false;
  /** The next answer may be to an earlier command, perhaps of an earlier session. */
  private owesAnswers = true;
  private readonly waits: Waits;
  private monitor: IdleMonitor | null = null;
  /** A replaced monitor that still held the adapter. */
  private stale: IdleMonitor | null = null;
  private monitorPending = false;

  constructor(
    private readonly transport: LinkTransport,
    private readonly clock: Clock,
  ) {
    this.waits = new Waits(clock);
  }

  get isClosed(): boolean {
    return this.closed;
  }

  send: CommandSender = (command, options) => this.enqueue(command, options, null);

  /** Runs the body with a sender of its own; nobody else's commands get through until it has settled. */
  async exclusive<T>(
    body: (send: CommandSender) => Promise<T>,
    priority: Priority = Priority.Control,
  ): Promise<T> {
    if (this.closed) throw new SessionClosedError();
    const owner = {};
    await new Promise<void>((grant, refuse) => {
      this.lockRequests.push({ owner, priority, seq: this.seq++, grant, refuse });
      this.pump();
    });
    try {
      return await body((command, options) => this.enqueue(command, options, owner));
    } finally {
      this.lockOwner = null;
      this.pump();
    }
  }

  setIdleMonitor(monitor: IdleMonitor | null): void {
    if (this.monitor?.running && this.monitor !== monitor) this.stale = this.monitor;
    this.monitor = monitor;
    this.pump();
  }

  /** Refuses all that waits. A command in flight still settles normally. */
  close(): void {
    this.closed = true;
    this.waits.end();
    for (const item of this.queue.splice(0)) item.reject(new SessionClosedError());
    this.refuseLocks();
  }

  private enqueue(
    command: string,
    options: { timeoutMs?: number; priority?: Priority } | undefined,
    owner: object | null,
  ): Promise<ExchangeRecord> {
    return new Promise((resolve, reject) => {
      if (this.closed) {
        reject(new SessionClosedError());
        return;
      }
      const { timeoutMs = DEFAULT_TIMEOUT_MS, priority = Priority.Control } = options ?? {};
      this.queue.push({ command, timeoutMs, priority, seq: this.seq++, owner, resolve, reject });
      this.pump();
    });
  }

  private pump(): void {
    if (this.closed) {
      this.refuseLocks();
      return;
    }
    if (this.busy) return;
    const next = firstOf(this.queue.filter(item => item.owner === this.lockOwner));
    const request = this.lockOwner === null ? firstOf(this.lockRequests) : undefined;
    if (request && (!next || isBefore(request, next))) {
      this.lockRequests.splice(this.lockRequests.indexOf(request), 1);
      this.lockOwner = request.owner;
      request.grant();
    } else if (next) {
      this.queue.splice(this.queue.indexOf(next), 1);
      void this.run(next);
    } else {
      this.considerMonitor();
    }
  }

  private async run(item: QueuedCommand): Promise<void> {
    this.busy = true;
    try {
      await this.stopMonitors();
      const record = await this.ask(item.command, item.timeoutMs);
      this.exchanges.emit(record);
      item.resolve(record);
    } catch (error) {
      item.reject(error);
    } finally {
      this.busy = false;
      this.pump();
    }
  }

  /**
   * An answer does not say what it answers. After a missing one the line is heard out before an answer is trusted again:
   * else each would be taken for that to the next command.
   */
  private async ask(command: string, timeoutMs: number): Promise<ExchangeRecord> {
    let record = await this.exchange(command, timeoutMs);
    if (record.status !== 'timeout' && this.owesAnswers) {
      await this.hearOut();
      // A bare line end would repeat the last command.
      if (command !== '') record = await this.exchange(command, timeoutMs);
    }
    if (record.status === 'timeout') await this.flush();
    return record;
  }

  private async exchange(command: string, timeoutMs: number): Promise<ExchangeRecord> {
    const { raw, status, ...times } = await this.transact(command, timeoutMs);
    const parsed =
      status === 'timeout' ? { status: 'timeout' as const, lines: [] } : parseResponse(command, raw);
    if (status === 'timeout') this.owesAnswers = true;
    return { command, ...parsed, raw, ...times };
  }

  /** An adapter that does not answer that either is heard out after its next answer. */
  private async flush(): Promise<void> {
    const answer = await this.transact('', FLUSH_TIMEOUT_MS).catch(() => null);
    if (answer?.status === 'ok') await this.hearOut();
  }

  /** What comes while nobody waits for an answer is taken for none. */
  private async hearOut(): Promise<void> {
    let isQuiet = false;
    const stop = this.transport.onUnsolicited(() => {
      isQuiet = false;
    });
    for (let i = 0; i < QUIET_TRIES && !isQuiet; i++) {
      isQuiet = true;
      await this.waits.sleep(QUIET_MS);
    }
    stop();
    this.owesAnswers = !isQuiet;
  }

  /** A closed session stays off the transport: by now it may carry the next one. */
  private async transact(command: string, timeoutMs: number): Promise<TransportReply> {
    if (this.closed) throw new SessionClosedError();
    return this.transport.exchange(command, timeoutMs);
  }

  private readonly rawSend: RawSend = async (command, timeoutMs, log = false) => {
    const record = await this.exchange(command, timeoutMs);
    if (log) this.exchanges.emit(record);
    return record;
  };

  /** A monitor reports its own trouble; a failed stop must not keep the command from the adapter. */
  private async stopMonitors(): Promise<void> {
    for (const monitor of [this.stale, this.monitor]) {
      if (monitor?.running) await monitor.stop(this.rawSend).catch(() => {});
    }
    this.stale = null;
  }

  private isIdle(): boolean {
    return (
      !this.busy &&
      !this.closed &&
      this.lockOwner === null &&
      this.lockRequests.length === 0 &&
      this.queue.length === 0
    );
  }

  private monitorToStart(): IdleMonitor | null {
    const monitor = this.monitor;
    return monitor && !monitor.running && this.isIdle() && monitor.wanted() ? monitor : null;
  }

  /**
   * Puts the start off by one turn: the code that runs on after the last answer often has the next command
   * ready, and starting and stopping the monitor in between would delay it.
   */
  private considerMonitor(): void {
    if (this.monitorPending || !this.monitorToStart()) return;
    this.monitorPending = true;
    this.clock.later(async () => {
      this.monitorPending = false;
      const monitor = this.monitorToStart();
      if (!monitor) return;
      this.busy = true;
      // It would take an answer that is still to come for the end of its monitor.
      if (this.owesAnswers) await this.flush();
      if (!this.owesAnswers) await monitor.start(this.rawSend).catch(() => {});
      this.busy = false;
      this.pump();
    });
  }

  private refuseLocks(): void {
    for (const request of this.lockRequests.splice(0)) request.refuse(new SessionClosedError());
  }
}

function isBefore(a: Waiting, b: Waiting): boolean {
  return a.priority < b.priority || (a.priority === b.priority && a.seq < b.seq);
}

function firstOf<T extends Waiting>(items: T[]): T | undefined {
  let first: T | undefined;
  for (const item of items) if (!first || isBefore(item, first)) first = item;
  return first;
}
