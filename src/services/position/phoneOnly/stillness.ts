/*
 * Judges from acceleration samples whether the car stands: every call updates two windowed means,
 * and `stopped` needs an unbroken run of quiet time, which one unquiet sample sets back to zero.
 */
import { dot, length, type Vector } from '../../../nav/geo/vector';
import { BoxMean } from './boxMean';
import type { ImuSpeedConfig } from './imuSpeedConfig';

/** Tells a standing car from one that rolls smoothly. */
export class Stillness {
  stopped = false;
  /** RMS of the vertical shaking, m/s². */
  vibrationMS2 = 0;
  private quietS = 0;
  private readonly shaking: BoxMean;
  private readonly push: BoxMean;

  constructor(private readonly config: ImuSpeedConfig) {
    this.shaking = new BoxMean(2, config.windowS);
    this.push = new BoxMean(3, config.stopEndWindowS);
  }

  /** `quiet`: neither turning nor handled. */
  process(
    dtS: number,
    {
      userAccel,
      up,
      horizontal,
      quiet,
    }: Record<'userAccel' | 'up' | 'horizontal', Vector> & { quiet: boolean },
  ): void {
    const { stopVibrationMS2, stopEndAccelMS2, stopQuietS } = this.config;
    const { shaking, push } = this;
    const vertical = dot(userAccel, up);
    shaking.push(dtS, [vertical, vertical * vertical]);
    // Mean square less squared mean, so a constant offset drops out: equally long readings of 1
    // and 3 give 5 - 4 = 1. Rounding could leave less than 0, and the root would be NaN.
    this.vibrationMS2 = Math.sqrt(Math.max(0, shaking.mean(1) - shaking.mean(0) * shaking.mean(0)));
    push.push(dtS, horizontal);
    // Averaged before its length is taken, so jolts to and fro cancel and a lasting push remains;
    // until the window is full it cannot end a stop.
    const pulled = push.full && length([push.mean(0), push.mean(1), push.mean(2)]) > stopEndAccelMS2;
    const isQuiet = quiet && this.vibrationMS2 < stopVibrationMS2 && !pulled;
    this.quietS = isQuiet ? this.quietS + dtS : 0;
    this.stopped = this.quietS >= stopQuietS;
  }
}
