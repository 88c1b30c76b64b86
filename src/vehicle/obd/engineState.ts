import type { EngineState } from '../../nav/mapmatch/inputs';

export interface EngineConfig {
  /** At or above this a reading counts towards "engine-running". */
  runningRpm: number;
  /** Below this a reading counts towards "engine-off". */
  stoppedRpm: number;
  /** Readings needed to confirm running or stopped. */
  confirmSamples: number;
  /** Repeats of the identical reading that mean a frozen value: a real engine is never that even. */
  staleRepeats: number;
  /** OBD silence after which the car counts as switched off. */
  silenceToIgnitionOffUs: number;
  /** In place of `silenceToIgnitionOffUs` while the car was last seen moving: adapters also fall silent on the road. */
  silenceWhileMovingToIgnitionOffUs: number;
}

export const DEFAULT_ENGINE_CONFIG: EngineConfig = {
  runningRpm: 400,
  stoppedRpm: 250,
  confirmSamples: 2,
  staleRepeats: 2,
  silenceToIgnitionOffUs: 10_000_000,
  silenceWhileMovingToIgnitionOffUs: 120_000_000,
};

/**
 * Tells ignition off, ignition on and engine running apart by engine speed, car speed and OBD silence.
 * It has no timer: silence is judged whenever another request went unanswered.
 */
export class EngineStateMachine {
  private current: EngineState = 'unknown';
  private high = 0;
  private low = 0;
  private stale = 0;
  private lastRpm: number | null = null;
  private silentSinceUs: number | null = null;
  private moving = false;

  constructor(
    private readonly onChange: (state: EngineState, tUs: number) => void,
    private readonly config: EngineConfig = DEFAULT_ENGINE_CONFIG,
  ) {}

  get state(): EngineState {
    return this.current;
  }

  /** A request to the car ended, with a usable answer or without. */
  onObdResponse(answered: boolean, tUs: number): void {
    if (answered) {
      this.silentSinceUs = null;
      return;
    }
    this.silentSinceUs ??= tUs;
    const silenceUs = tUs - this.silentSinceUs;
    if (silenceUs < this.config.silenceToIgnitionOffUs) return;
    const undecided = this.moving && silenceUs < this.config.silenceWhileMovingToIgnitionOffUs;
    this.set(undecided ? 'unknown' : 'ignition-off', tUs);
  }

  onRpm(rpm: number, tUs: number): void {
    const { runningRpm, stoppedRpm, confirmSamples, staleRepeats } = this.config;
    this.silentSinceUs = null;
    const isRepeat = rpm === this.lastRpm && rpm >= stoppedRpm;
    this.lastRpm = rpm;

    if (this.isAsleep()) {
      // Any reading proves the ignition to be on.
      this.set('engine-off', tUs);
      if (rpm >= runningRpm) this.high = 1;
    } else if (isRepeat) {
      this.high = 0;
      if (++this.stale >= staleRepeats) this.set('engine-off', tUs);
    } else if (rpm >= runningRpm) {
      this.stale = 0;
      this.low = 0;
      if (++this.high >= confirmSamples) this.set('engine-running', tUs);
    } else if (rpm < stoppedRpm) {
      this.stale = 0;
      this.high = 0;
      if (++this.low >= confirmSamples) this.set('engine-off', tUs);
    }
  }

  /** `kph` is not negative. `fromCan`: heard on the bus, so standstill says nothing about the OBD side. */
  onSpeed(tUs: number, kph: number, fromCan = false): void {
    this.moving = kph > 0;
    if (this.moving || !fromCan) this.silentSinceUs = null;
    if (this.moving) this.onIgnition(tUs);
  }

  /** Something else has proved the ignition to be on. */
  onIgnition(tUs: number): void {
    if (this.isAsleep()) this.set('engine-off', tUs);
  }

  reset(tUs: number): void {
    this.clearCounts();
    this.lastRpm = null;
    this.silentSinceUs = null;
    this.moving = false;
    this.set('unknown', tUs);
  }

  private isAsleep(): boolean {
    return this.current === 'unknown' || this.current === 'ignition-off';
  }

  private set(state: EngineState, tUs: number): void {
    if (state === this.current) return;
    this.current = state;
    this.clearCounts();
    this.onChange(state, tUs);
  }

  private clearCounts(): void {
    this.high = 0;
    this.low = 0;
    this.stale = 0;
  }
}
