import { clamp } from '../../../nav/geo/portableMath';
import type { ImuSample } from '../../../nav/mapmatch/imu';
import { type ImuSpeedEstimator, MAX_SAMPLE_S } from './imuSpeedEstimator';
import type { MotionStep } from './motionStep';

export interface StepConfig {
  stepS: number;
  /** A phone that shakes this much is in a moving car, m/s². */
  movingVibMS2: number;
}

/** Gathers the phone's samples, a hundred a second, into steps. */
export class StepBuilder {
  private lastUs: number | null = null;
  private dtS = 0;
  private yaw = 0;
  private valid = true;

  constructor(
    private readonly speed: ImuSpeedEstimator,
    private readonly config: StepConfig,
  ) {}

  /** Gives the step that ends with this sample. */
  add(sample: ImuSample): MotionStep | null {
    const { yawRate, valid, stopped, speedMps, vibrationMS2 } = this.speed.process(sample);
    const { tUs } = sample;
    const dtS = this.lastUs === null ? 0 : clamp((tUs - this.lastUs) / 1e6, 0, MAX_SAMPLE_S);
    this.lastUs = tUs;
    this.dtS += dtS;
    this.yaw += yawRate * dtS;
    this.valid &&= valid;
    if (this.dtS < this.config.stepS) return null;
    const step = {
      tUs,
      dtS: this.dtS,
      speedMps,
      yawRate: this.yaw / this.dtS,
      valid: this.valid,
      stopped,
      moving: vibrationMS2 >= this.config.movingVibMS2,
    };
    this.dtS = 0;
    this.yaw = 0;
    this.valid = true;
    return step;
  }
}
