/** Rear track width of a middling car, until the drive has taught this one's. */
export const DEFAULT_TRACK_M = 1.6;

export const DEFAULT_WHEEL_YAW_CALIBRATION_CONFIG = {
  windowS: 5,
  /** Over a longer gap between samples a turn may have been missed. */
  maxGapS: 0.3,
  minSpeedMps: 2,
  // Wheels and gyro may differ by so much, or one of them was wrong.
  agreeRad: Math.PI / 60,
  /** Share of the window's turn. */
  agreeShare: 0.1,
  /** And by so many sigmas of what is still unknown of track and tyres. */
  agreeSigmas: 3,
  /** So many windows in a row that agree with each other, but not with what was learnt, say that a tyre was changed. */
  changedWindows: 3,
  /** Noise of a window's difference in distance between the wheels. */
  noiseM: 0.05,
  /** Tyres change with temperature and load; per √min. */
  tyrePerMin: 0.0002,
  /** Rear tracks lie between 1.4 m in small cars and 1.7 m in large ones. */
  prior: { trackM: DEFAULT_TRACK_M, trackSigmaM: 0.05, tyreSigma: 0.001 },
};

export type WheelYawCalibrationConfig = typeof DEFAULT_WHEEL_YAW_CALIBRATION_CONFIG;

/** What turns a difference between the rear wheels into a turn rate. */
export interface WheelYawCalibration {
  trackM: number;
  /** By which share the right rear tyre runs faster than the left on a straight road. */
  tyre: number;
  trackSigmaM: number;
  tyreSigma: number;
  learnedS: number;
}

/** One pair of rear wheel speeds beside the gyro's turn rate of the same moment. */
export interface WheelPair {
  tUs: number;
  leftMps: number;
  rightMps: number;
  /** Null while the phone was handled. */
  gyroRadps: number | null;
}

interface Window {
  fromUs: number;
  lastUs: number;
  diffM: number;
  yawRad: number;
  distM: number;
}

const LONGEST_WALK_MIN = 10;

/**
 * Learns track width and tyre difference from stretches in which the wheels and the phone's gyro agree: straight
 * ones teach the tyres, turns the track. A Kalman filter of two states.
 */
export class WheelYawCalibrator {
  private readonly config: WheelYawCalibrationConfig;
  private trackM: number;
  private tyre: number;
  // Covariance of the two.
  private trackVar: number;
  private tyreVar: number;
  private crossVar = 0;
  private learnedS: number;
  private updatedUs: number | null = null;
  private window: Window | null = null;
  /** The tyre differences that would explain the latest windows, as long as they disagree. */
  private otherTyres: number[] = [];

  constructor(start: WheelYawCalibration | null = null, config: Partial<WheelYawCalibrationConfig> = {}) {
    this.config = { ...DEFAULT_WHEEL_YAW_CALIBRATION_CONFIG, ...config };
    const from = start ?? { ...this.config.prior, tyre: 0, learnedS: 0 };
    this.trackM = from.trackM;
    this.tyre = from.tyre;
    this.trackVar = from.trackSigmaM * from.trackSigmaM;
    this.tyreVar = from.tyreSigma * from.tyreSigma;
    this.learnedS = from.learnedS;
  }

  get calibration(): WheelYawCalibration {
    return {
      trackM: this.trackM,
      tyre: this.tyre,
      trackSigmaM: Math.sqrt(this.trackVar),
      tyreSigma: Math.sqrt(this.tyreVar),
      learnedS: this.learnedS,
    };
  }

  /** The latest window says that the wheels turn otherwise than the phone. */
  get isContradicted(): boolean {
    return this.otherTyres.length > 0;
  }

  /** Turn rate for a difference right minus left at a speed, positive to the left. */
  yaw(differenceMps: number, speedMps: number): number {
    return (differenceMps - this.tyre * speedMps) / this.trackM;
  }

  /** The car may be reversing, or something else spoils the comparison. */
  abandon(): void {
    this.window = null;
  }

  /** Takes the next pair. A finished window says whether wheels and gyro agreed; until then null. */
  push(pair: WheelPair): boolean | null {
    const { tUs, leftMps, rightMps, gyroRadps } = pair;
    const { minSpeedMps, maxGapS, windowS } = this.config;
    const meanMps = (leftMps + rightMps) / 2;
    if (gyroRadps === null || meanMps < minSpeedMps) {
      this.abandon();
      return null;
    }
    const { window } = this;
    const dtS = window ? (tUs - window.lastUs) / 1_000_000 : 0;
    if (!window || dtS > maxGapS) {
      this.window = { fromUs: tUs, lastUs: tUs, diffM: 0, yawRad: 0, distM: 0 };
      return null;
    }
    window.diffM += (rightMps - leftMps) * dtS;
    window.yawRad += gyroRadps * dtS;
    window.distM += meanMps * dtS;
    window.lastUs = tUs;
    const spanS = (tUs - window.fromUs) / 1_000_000;
    if (spanS < windowS) return null;

    this.window = { fromUs: tUs, lastUs: tUs, diffM: 0, yawRad: 0, distM: 0 };
    const agreed = this.agrees(window) || this.agreesOnOtherTyres(window);
    if (agreed) {
      this.otherTyres = [];
      this.learn(window, spanS);
    }
    return agreed;
  }

  private agrees({ diffM, yawRad, distM }: Window): boolean {
    const { agreeRad, agreeShare, agreeSigmas } = this.config;
    const offRad = (diffM - this.tyre * distM) / this.trackM - yawRad;
    // Tyres that nobody knows yet turn a fast car by more than any bend.
    const unknownM2 =
      this.trackVar * yawRad * yawRad + 2 * this.crossVar * yawRad * distM + this.tyreVar * distM * distM;
    const unknownRad = Math.sqrt(Math.max(0, unknownM2)) / this.trackM;
    return Math.abs(offRad) <= agreeRad + agreeShare * Math.abs(yawRad) + agreeSigmas * unknownRad;
  }

  /** Takes over the tyre difference that explains the latest windows, if they agree on one. */
  private agreesOnOtherTyres({ diffM, yawRad, distM }: Window): boolean {
    const { agreeRad, changedWindows } = this.config;
    this.otherTyres = [...this.otherTyres, (diffM - this.trackM * yawRad) / distM].slice(-changedWindows);
    const doubt = (agreeRad * this.trackM) / distM;
    const { otherTyres } = this;
    if (otherTyres.length < changedWindows) return false;
    if (Math.max(...otherTyres) - Math.min(...otherTyres) > doubt) return false;
    this.tyre = otherTyres.reduce((sum, tyre) => sum + tyre, 0) / changedWindows;
    this.tyreVar = doubt * doubt;
    this.crossVar = 0;
    return true;
  }

  /** The window measures diffM = trackM·yawRad + tyre·distM. */
  private learn({ diffM, yawRad, distM, lastUs }: Window, spanS: number): void {
    const { tyrePerMin, noiseM } = this.config;
    if (this.updatedUs !== null) {
      const minutes = Math.min((lastUs - this.updatedUs) / 60_000_000, LONGEST_WALK_MIN);
      this.tyreVar += tyrePerMin * tyrePerMin * minutes;
    }
    const byTrack = this.trackVar * yawRad + this.crossVar * distM;
    const byTyre = this.crossVar * yawRad + this.tyreVar * distM;
    const variance = yawRad * byTrack + distM * byTyre + noiseM * noiseM;
    const innovation = diffM - this.trackM * yawRad - this.tyre * distM;
    this.trackM += (byTrack / variance) * innovation;
    this.tyre += (byTyre / variance) * innovation;
    this.trackVar -= (byTrack * byTrack) / variance;
    this.tyreVar -= (byTyre * byTyre) / variance;
    this.crossVar -= (byTrack * byTyre) / variance;
    this.learnedS += spanS;
    this.updatedUs = lastUs;
  }
}
