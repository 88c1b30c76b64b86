import { clamp } from '../../../nav/geo/portableMath';
import type { ImuSpeedConfig } from './imuSpeedConfig';

const UNKNOWN_VARIANCE = 100;
/** Growth per second of the speed's variance while nobody measures the acceleration. */
const UNMEASURED = 0.25;

/** A Kalman filter of the speed along the car and the accelerometer's bias along it. */
export class SpeedFilter {
  speedMps = 0;
  biasMS2 = 0;
  /** Something has measured the speed. */
  known = false;
  // The covariance, by rows: speed, bias.
  private vv = UNKNOWN_VARIANCE;
  private vb = 0;
  private bv = 0;
  private bb: number;

  constructor(private readonly config: ImuSpeedConfig) {
    this.bb = config.initBiasSigmaMS2 * config.initBiasSigmaMS2;
  }

  get sigmaMps(): number {
    return Math.sqrt(this.vv);
  }

  /** `alongMS2`: without the bias; null while nobody can tell. */
  predict(dtS: number, alongMS2: number | null): void {
    const growth = (this.known ? this.config.qSpeed : UNKNOWN_VARIANCE) * dtS;
    if (alongMS2 === null) {
      this.vv += Math.max(growth, UNMEASURED * dtS);
    } else {
      this.speedMps += alongMS2 * dtS;
      this.vv += growth - dtS * (this.vb + this.bv) + dtS * dtS * this.bb;
      this.vb -= dtS * this.bb;
      this.bv -= dtS * this.bb;
    }
    this.bb += this.config.qBias * dtS;
  }

  /** A measurement z = h × speed. */
  update(z: number, sigma: number, h = 1): void {
    const { vv, vb } = this;
    const s = h * h * vv + sigma * sigma;
    const ofSpeed = (vv * h) / s;
    const ofBias = (this.bv * h) / s;
    const innovation = z - h * this.speedMps;
    const { maxBiasMS2 } = this.config;
    this.speedMps += ofSpeed * innovation;
    this.biasMS2 = clamp(this.biasMS2 + ofBias * innovation, -maxBiasMS2, maxBiasMS2);
    this.vv -= ofSpeed * h * vv;
    this.vb -= ofSpeed * h * vb;
    this.bv -= ofBias * h * vv;
    this.bb -= ofBias * h * vb;
  }

  /** Begins anew with a speed good to 1 m/s. */
  set(speedMps: number): void {
    this.speedMps = speedMps;
    this.known = true;
    this.vv = 1;
    this.vb = 0;
    this.bv = 0;
  }

  /** The phone's axes lie another way now. */
  forgetBias(): void {
    this.biasMS2 = 0;
    this.vb = 0;
    this.bv = 0;
    this.bb = this.config.initBiasSigmaMS2 * this.config.initBiasSigmaMS2;
  }
}
