import { elapsedMs } from '../../nav/speed/elapsed';

/** The speed has to be over the line for so long before the driver is warned. */
const HOLD_MS = 1500;
/** The warning lasts until the speed is this far below the line. */
const RELEASE_KPH = 3;
/** A warning outlives so long without a speed or a limit. */
const LONGEST_GAP_MS = 30_000;

export interface WarningStep {
  over: boolean;
  /** Once for each time of speeding. */
  chime: boolean;
}

const QUIET: WarningStep = { over: false, chime: false };
const OVER: WarningStep = { over: true, chime: false };
const CHIME: WarningStep = { over: true, chime: true };

/** Tells from when to when a driver speeds, however the speed wavers about the line. */
export class SpeedWarning {
  private overSinceMs: number | null = null;
  private gapSinceMs: number | null = null;
  private isOn = false;

  /** Speed, limit and margin in whole km/h; `nowMs` is the time of the speed, which replays too. */
  update(
    speedKph: number | undefined,
    limitKph: number | undefined,
    marginKph: number,
    nowMs: number,
  ): WarningStep {
    if (speedKph === undefined || limitKph === undefined) return this.bridgeGap(nowMs);
    this.gapSinceMs = null;
    const lineKph = limitKph + marginKph;
    if (this.isOn) return speedKph > lineKph - RELEASE_KPH ? OVER : this.off();
    if (speedKph <= lineKph) return this.off();
    this.overSinceMs ??= nowMs;
    if (elapsedMs(this.overSinceMs, nowMs) < HOLD_MS) return QUIET;
    this.isOn = true;
    return CHIME;
  }

  off(): WarningStep {
    this.overSinceMs = null;
    this.gapSinceMs = null;
    this.isOn = false;
    return QUIET;
  }

  private bridgeGap(nowMs: number): WarningStep {
    if (!this.isOn) return this.off();
    this.gapSinceMs ??= nowMs;
    return elapsedMs(this.gapSinceMs, nowMs) < LONGEST_GAP_MS ? QUIET : this.off();
  }
}
