import type { EngineState } from '../../nav/mapmatch/inputs';
import { type ExchangeRecord, Priority } from '../elm/exchange';
import { parseVoltage } from '../elm/replies';
import type { Elm327Session } from '../elm/session';
import { type Clock, Waits } from '../linkClock';
import { type EcuAnswer, parseMode01 } from './answers';
import type { EngineStateMachine } from './engineState';
import { decodePid, decodeRpm, decodeSpeedMps, PID_BYTES, PID_RPM, PID_SPEED } from './pids';
import { PollStatsTracker } from './pollStats';
import type { RpmSample, SpeedSample } from './samples';

export interface RpmPeriods {
  rpmPeriodRunningMs: number;
  /** Period of asking for the engine's speed in the states "engine-off" and "unknown". */
  rpmPeriodEngineOffMs: number;
  rpmPeriodIgnitionOffMs: number;
}

export interface PollerConfig extends RpmPeriods {
  speedCommand: string;
  /** Null for a car without an engine speed. */
  rpmCommand: string | null;
  maxSpeedHz: number;
  speedHzEngineOffStanding: number;
  batteryPeriodMs: number;
  pollTimeoutMs: number;
}

export const DEFAULT_POLLER_CONFIG: PollerConfig = {
  speedCommand: '010D',
  rpmCommand: '010C',
  maxSpeedHz: 50,
  speedHzEngineOffStanding: 1,
  rpmPeriodRunningMs: 5000,
  rpmPeriodEngineOffMs: 2000,
  rpmPeriodIgnitionOffMs: 5000,
  batteryPeriodMs: 30_000,
  pollTimeoutMs: 1000,
};

/** No adapter is asked more often than this, whatever the configuration says. */
export const SAFETY_CEILING_HZ = 50;

const LEAD_SMOOTHING = 0.2;
const PAUSE_CHECK_MS = 100;
const TIMEOUTS_TO_REINIT = 3;
/** A moving car whose engine has not run at one of so many questions drives without it, or does not tell. */
const ENGINE_QUESTIONS = 4;
/** So often in a row the car said nothing, through an adapter that answers. */
const SILENCES_TO_HEAR_AGAIN = 3;
const UNKNOWN_SPEED = 0xff;

export interface PollerHooks {
  onSpeed(sample: SpeedSample): void;
  onRpm(sample: RpmSample): void;
  onBattery(batteryV: number, rxUs: number): void;
  onNeedsReinit(reason: string): void;
  /** The car is silent, or the adapter does not let its answers through. */
  onCarSilent?(): void;
  /** Whether something else carries the speed just now, so that nothing may be sent. */
  paused?(): boolean;
}

/** What the answer to a mode 01 poll says. */
export interface PollReading {
  pid: number;
  /** "parse-error": an answer came, but none for the PID. */
  status: ExchangeRecord['status'];
  bytes: number[] | null;
  ecu: number | null;
  value: number;
}

/** Null when the exchange was no poll of a known mode 01 PID. */
export function interpretPoll(record: ExchangeRecord): PollReading | null {
  const digits = /^01([0-9A-F]{2})[0-9A-F]?$/i.exec(record.command.replace(/\s+/g, ''))?.[1];
  const pid = digits ? Number.parseInt(digits, 16) : -1;
  const length = PID_BYTES[pid];
  if (length === undefined) return null;
  const failed = { pid, status: record.status, bytes: null, ecu: null, value: Number.NaN };
  if (record.status !== 'ok') return failed;
  const answers = parseMode01(record.lines, pid, length);
  const answer = pid === PID_SPEED ? surestSpeed(answers) : answers[0];
  if (!answer) return { ...failed, status: 'parse-error' };
  return { pid, status: 'ok', ...answer, value: decodePid(pid, answer.bytes) };
}

/** Among several ECUs there may be one that does not know the speed: it says 0 or 255. */
function surestSpeed(answers: EcuAnswer[]): EcuAnswer | undefined {
  const known = answers.filter(({ bytes }) => bytes[0] !== UNKNOWN_SPEED);
  return known.sort((a, b) => b.bytes[0] - a.bytes[0])[0] ?? answers[0];
}

/** Null also for the 255 of an ECU that does not know the speed. */
export function speedSample({ txUs, rxUs }: ExchangeRecord, poll: PollReading): SpeedSample | null {
  const { pid, bytes } = poll;
  if (pid !== PID_SPEED || !bytes || bytes[0] === UNKNOWN_SPEED) return null;
  return { txUs, rxUs, tUs: (txUs + rxUs) / 2, speedMps: decodeSpeedMps(bytes), raw: bytes[0] };
}

/** Asks the car for speed, engine speed and battery voltage, as often as the engine's state calls for. */
export class ObdPoller {
  readonly stats: PollStatsTracker;

  private readonly config: PollerConfig;
  private running = false;
  private finished: Promise<void> = Promise.resolve();
  private readonly waits: Waits;
  private consecutiveTimeouts = 0;
  private consecutiveSilences = 0;
  private speedWorked = false;
  private hasToldRpm = false;
  private lastSpeedRaw: number | null = null;
  /** Questions for the engine since the car last stood or its engine ran. */
  private engineQuestions = 0;
  /** How much earlier than due a speed poll is handed over, to make up for its wait in the queue. */
  private speedLeadUs = 0;

  constructor(
    private readonly session: Elm327Session,
    private readonly clock: Clock,
    private readonly engine: EngineStateMachine,
    config: Partial<PollerConfig>,
    private readonly hooks: PollerHooks,
  ) {
    this.config = { ...DEFAULT_POLLER_CONFIG, ...config };
    this.stats = new PollStatsTracker(this.speedCapHz());
    this.waits = new Waits(clock);
  }

  get isRunning(): boolean {
    return this.running;
  }

  /** Some cars list an engine speed and never tell it. */
  get tellsRpm(): boolean {
    return this.hasToldRpm;
  }

  start(): void {
    if (this.running) return;
    this.running = true;
    this.finished = this.loop().catch(error => {
      this.running = false;
      // A closed session was closed by the link itself, which then expects nothing.
      if (!this.session.isClosed) this.hooks.onNeedsReinit(`poller failed: ${error}`);
    });
  }

  /** For good. Completes once the poll in progress has ended. */
  stop(): Promise<void> {
    this.running = false;
    this.waits.end();
    return this.finished;
  }

  /** The new periods apply from the next rpm poll on. */
  setRpmPeriods(periods: Partial<RpmPeriods>): void {
    Object.assign(this.config, periods);
  }

  setSpeedCap(hz = SAFETY_CEILING_HZ): void {
    this.config.maxSpeedHz = hz;
    this.stats.capHz = this.speedCapHz();
  }

  private speedCapHz(): number {
    return Math.min(this.config.maxSpeedHz, SAFETY_CEILING_HZ);
  }

  private async loop(): Promise<void> {
    const { clock, engine, config } = this;
    let rpmDueUs = clock.nowUs();
    let batteryDueUs = clock.nowUs() + config.batteryPeriodMs * 1000;
    let speedSentUs = -Infinity;
    while (this.running) {
      const nowUs = clock.nowUs();
      if (this.hooks.paused?.() && !this.wondersAboutEngine()) {
        this.stats.pause();
        await this.waits.sleep(PAUSE_CHECK_MS);
      } else if (nowUs >= rpmDueUs) {
        if (config.rpmCommand !== null) await this.pollRpm(config.rpmCommand);
        // Only its speed then shows that the car is awake.
        if (!this.hasToldRpm) speedSentUs = (await this.pollSpeed()) ?? speedSentUs;
        rpmDueUs = clock.nowUs() + this.rpmPeriodMs(engine.state) * 1000;
      } else if (nowUs >= batteryDueUs) {
        await this.readBattery();
        batteryDueUs = clock.nowUs() + config.batteryPeriodMs * 1000;
      } else if (engine.state === 'engine-running' || engine.state === 'engine-off') {
        const periodUs = 1_000_000 / this.speedHz(engine.state);
        const leadUs = Math.min(this.speedLeadUs, periodUs / 2);
        const waitUs = Math.min(speedSentUs + periodUs - leadUs - nowUs, rpmDueUs - nowUs);
        if (waitUs > 0) {
          await this.waits.sleep(waitUs / 1000);
          continue;
        }
        speedSentUs = nowUs;
        const txUs = await this.pollSpeed();
        if (txUs === null) continue;
        speedSentUs = txUs;
        this.speedLeadUs += LEAD_SMOOTHING * (Math.min(txUs - nowUs, periodUs / 2) - this.speedLeadUs);
      } else {
        this.stats.pause();
        await this.waits.sleep(Math.max(1, (Math.min(rpmDueUs, batteryDueUs) - nowUs) / 1000));
      }
    }
  }

  /** A car that drives off, or is met on the road, would else count as one without a running engine until it stops. */
  private wondersAboutEngine(): boolean {
    const { config, engine, engineQuestions } = this;
    const isOpen = config.rpmCommand !== null && engine.state !== 'engine-running';
    return isOpen && engineQuestions < ENGINE_QUESTIONS;
  }

  private speedHz(state: EngineState): number {
    const capHz = this.speedCapHz();
    const standing = state === 'engine-off' && this.lastSpeedRaw === 0;
    return standing ? Math.min(this.config.speedHzEngineOffStanding, capHz) : capHz;
  }

  private rpmPeriodMs(state: EngineState): number {
    if (state === 'engine-running') return this.config.rpmPeriodRunningMs;
    return state === 'ignition-off' ? this.config.rpmPeriodIgnitionOffMs : this.config.rpmPeriodEngineOffMs;
  }

  /** Gives the time the poll went out, or null when the poller was stopped. */
  private async pollSpeed(): Promise<number | null> {
    const poll = await this.poll(this.config.speedCommand, Priority.Speed);
    if (!poll) return null;
    const { record, reading } = poll;
    const { txUs, rxUs } = record;
    const sample = reading && speedSample(record, reading);
    this.stats.onSpeedPoll(rxUs, rxUs - txUs, sample !== null);
    if (sample) {
      this.speedWorked = true;
      const { tUs, raw } = sample;
      this.lastSpeedRaw = raw;
      if (raw === 0) this.engineQuestions = 0;
      this.engine.onSpeed(tUs, raw);
      if (!this.hasToldRpm) this.engine.onIgnition(tUs);
      this.hooks.onSpeed(sample);
    }
    return txUs;
  }

  private async pollRpm(command: string): Promise<void> {
    this.engineQuestions = this.engine.state === 'engine-running' ? 0 : this.engineQuestions + 1;
    const poll = await this.poll(command, Priority.Rpm);
    if (!poll) return;
    const { record, reading } = poll;
    const { txUs, rxUs } = record;
    const bytes = reading?.pid === PID_RPM ? reading.bytes : null;
    if (bytes) {
      this.hasToldRpm = true;
      const tUs = (txUs + rxUs) / 2;
      const rpm = decodeRpm(bytes);
      this.engine.onRpm(rpm, tUs);
      this.hooks.onRpm({ txUs, rxUs, tUs, rpm, raw: bytes });
    } else if (!['ok', 'no-data', 'unable-to-connect'].includes(record.status)) {
      // A car that does not tell its engine speed is no error.
      this.stats.onError(rxUs);
    }
  }

  private async poll(
    command: string,
    priority: Priority,
  ): Promise<{ record: ExchangeRecord; reading: PollReading | null } | null> {
    if (!this.running) return null;
    const record = await this.session.send(command, { priority, timeoutMs: this.config.pollTimeoutMs });
    const reading = interpretPoll(record);
    this.engine.onObdResponse(reading?.status === 'ok', record.rxUs);
    this.checkHealth(record);
    return { record, reading };
  }

  private checkHealth(record: ExchangeRecord): void {
    this.consecutiveSilences = record.status === 'no-data' ? this.consecutiveSilences + 1 : 0;
    if (this.consecutiveSilences === SILENCES_TO_HEAR_AGAIN) {
      this.consecutiveSilences = 0;
      this.hooks.onCarSilent?.();
    }
    if (record.status === 'timeout') {
      // It was set to the car's protocol, and each poll would break its search off.
      if (this.speedWorked && /SEARCHING/i.test(record.raw)) {
        this.consecutiveTimeouts = 0;
        this.hooks.onNeedsReinit('adapter reset (searches for the protocol)');
        return;
      }
      if (++this.consecutiveTimeouts < TIMEOUTS_TO_REINIT) return;
      this.consecutiveTimeouts = 0;
      this.hooks.onNeedsReinit('adapter stopped answering');
      return;
    }
    this.consecutiveTimeouts = 0;
    // A command that worked before is unknown only to an adapter that lost its settings.
    const lost = record.status === 'unknown-command' && record.command === this.config.speedCommand;
    if (lost && this.speedWorked) this.hooks.onNeedsReinit('adapter reset (poll command rejected)');
  }

  private async readBattery(): Promise<void> {
    if (!this.running) return;
    const record = await this.session.send('ATRV', { priority: Priority.Rpm, timeoutMs: 1000 });
    const batteryV = record.status === 'ok' ? parseVoltage(record.lines) : null;
    if (batteryV !== null) this.hooks.onBattery(batteryV, record.rxUs);
  }
}
