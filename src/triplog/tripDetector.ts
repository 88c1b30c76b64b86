import type { EngineState } from '../nav/mapmatch/inputs';

/** "armed": the adapter answers, a drive may begin. "lingering": one just ended, and may well go on. */
export type TripState = 'idle' | 'armed' | 'recording' | 'lingering';
export type StartReason = 'engine' | 'speed' | 'manual';
export type EndReason = 'ignition-off' | 'parked-timeout' | 'link-timeout' | 'manual';

export interface TripHooks {
  /** Comes after `onState('recording')`. */
  onStart(reason: StartReason, tUs: number): void;
  /** Comes before `onState('lingering')`. */
  onEnd(reason: EndReason, tUs: number): void;
  onState(state: TripState, tUs: number): void;
}

export interface TripConfig {
  /** Moving speed samples in a row that begin a trip; one alone can be a slip. */
  speedStartSamples: number;
  /** Parked for so long, a trip is over; a shorter stop belongs to it. */
  parkedTimeoutUs: number;
  /** Without the adapter for so long, a trip is over. */
  linkTimeoutUs: number;
  /** How long to stay ready for the next drive, whatever the adapter does. */
  lingerUs: number;
}

export const DEFAULT_TRIP_CONFIG: TripConfig = {
  speedStartSamples: 2,
  parkedTimeoutUs: 300_000_000,
  linkTimeoutUs: 120_000_000,
  lingerUs: 900_000_000,
};

/** Ticks come each second: after a longer pause the phone has slept, and a trip may have ended in its sleep. */
const SLEPT_US = 10_000_000;

/** Tells from the adapter, the engine and the car's speed when a drive begins and when it is over. */
export class TripDetector {
  private current: TripState = 'idle';
  private linkUp = false;
  private engine: EngineState = 'unknown';
  /** In a row, in whatever state. */
  private movingSamples = 0;
  private parkedSinceUs: number | null = null;
  private linkLostSinceUs: number | null = null;
  private lingerSinceUs: number | null = null;
  /** Heard since the car was parked. */
  private ignitionOff = false;
  private manual = false;
  private tickedUs = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly hooks: TripHooks,
    /** May be replaced at any time. */
    public config: TripConfig = DEFAULT_TRIP_CONFIG,
  ) {}

  get state(): TripState {
    return this.current;
  }

  /** The open trip was started by hand: neither parking nor a lost adapter ends it. */
  get isManual(): boolean {
    return this.manual;
  }

  /** The car is awake, so a trip may begin at any moment. */
  get wantsPreroll(): boolean {
    return this.isReady() && (this.engine === 'engine-off' || this.engine === 'engine-running');
  }

  onLink(up: boolean, tUs: number): void {
    this.wake(tUs);
    if (up === this.linkUp) return;
    this.linkUp = up;
    if (this.current === 'recording') {
      // Adapters lose power with the ignition, so a parked car's silence says nothing new.
      this.linkLostSinceUs = up || this.parkedSinceUs !== null ? null : tUs;
    } else if (this.current !== 'lingering') {
      this.enter(up ? 'armed' : 'idle', tUs);
    }
  }

  onEngine(engine: EngineState, tUs: number): void {
    this.wake(tUs);
    this.engine = engine;
    if (this.current !== 'recording' || this.manual) {
      if (engine === 'engine-running' && this.isReady()) this.beginByItself('engine', tUs);
    } else if (engine === 'engine-running') {
      this.driveOn();
    } else if (engine === 'ignition-off') {
      this.ignitionOff = true;
      this.parkedSinceUs ??= tUs;
    } else if (engine === 'engine-off' && this.movingSamples === 0) {
      this.parkedSinceUs ??= tUs;
    }
  }

  onSpeed(speed: number, tUs: number): void {
    this.wake(tUs);
    const isMoving = speed > 0;
    this.movingSamples = isMoving ? this.movingSamples + 1 : 0;
    if (this.current === 'recording') {
      if (isMoving) this.driveOn();
      else if (this.engine !== 'engine-running') this.parkedSinceUs ??= tUs;
    } else if (this.isReady() && this.movingSamples >= this.config.speedStartSamples) {
      this.beginByItself('speed', tUs);
    }
  }

  tick(tUs: number): void {
    const { parkedTimeoutUs, linkTimeoutUs, lingerUs } = this.config;
    const awakeUntilUs = tUs - this.tickedUs > SLEPT_US ? this.tickedUs : tUs;
    this.tickedUs = tUs;
    const isOver = (sinceUs: number | null, us: number): sinceUs is number =>
      sinceUs !== null && tUs - sinceUs >= us;
    const endAfter = (sinceUs: number, us: number, reason: EndReason) =>
      this.end(reason, Math.max(sinceUs + us, awakeUntilUs));
    if (this.current === 'recording' && !this.manual) {
      if (isOver(this.parkedSinceUs, parkedTimeoutUs)) {
        endAfter(this.parkedSinceUs, parkedTimeoutUs, this.ignitionOff ? 'ignition-off' : 'parked-timeout');
      } else if (isOver(this.linkLostSinceUs, linkTimeoutUs)) {
        endAfter(this.linkLostSinceUs, linkTimeoutUs, 'link-timeout');
      }
    }
    if (this.current === 'lingering' && isOver(this.lingerSinceUs, lingerUs)) {
      this.enter(this.linkUp ? 'armed' : 'idle', tUs);
    }
  }

  /** Does nothing while a trip is open. */
  manualStart(tUs: number): void {
    if (this.current === 'recording') return;
    this.manual = true;
    this.begin('manual', tUs);
  }

  /** Ends any open trip. A car that still drives begins the next one with its next speed sample. */
  manualStop(tUs: number): void {
    if (this.current === 'recording') this.end('manual', tUs);
  }

  /** What was due in the phone's sleep comes before what woke it. */
  private wake(tUs: number): void {
    if (tUs - this.tickedUs > SLEPT_US) this.tick(tUs);
  }

  private isReady(): boolean {
    return this.current === 'armed' || this.current === 'lingering';
  }

  private driveOn(): void {
    this.parkedSinceUs = null;
    this.ignitionOff = false;
  }

  private beginByItself(reason: StartReason, tUs: number): void {
    this.manual = false;
    this.begin(reason, tUs);
  }

  private begin(reason: StartReason, tUs: number): void {
    this.driveOn();
    this.linkLostSinceUs = this.linkUp || reason === 'manual' ? null : tUs;
    this.enter('recording', tUs);
    this.hooks.onStart(reason, tUs);
  }

  private end(reason: EndReason, tUs: number): void {
    this.manual = false;
    this.driveOn();
    this.linkLostSinceUs = null;
    this.lingerSinceUs = tUs;
    this.hooks.onEnd(reason, tUs);
    this.enter('lingering', tUs);
  }

  private enter(state: TripState, tUs: number): void {
    if (state === this.current) return;
    this.current = state;
    if (state !== 'lingering') this.lingerSinceUs = null;
    this.hooks.onState(state, tUs);
  }
}
