export const DEFAULT_ODOMETRY_CHUNK = {
  /** Short enough that a particle meets each junction on its own. */
  maxDistanceM: 2,
  /** A chunk ends after this time even when the car hardly moves. */
  maxDurationS: 0.2,
  /** Noise of the speed itself, beside that of its scale. */
  speedNoiseMps: 0.1,
};

export type OdometryChunkConfig = typeof DEFAULT_ODOMETRY_CHUNK;

/** "ekf" while the filter knows the heading, "relative" before. */
export type OdometrySource = 'ekf' | 'relative';

/** One step of dead reckoning. Turns are positive to the right, like headings. */
export interface OdometryStep {
  tUs: number;
  dtS: number;
  /** Never negative: driving backwards is said by `reverse`. */
  dsM: number;
  dpsiRad: number;
  dpsiWhiteVar: number;
  stopped: boolean;
  yawUnknown: boolean;
  speedUnknown: boolean;
  /** How far the speed may be off while it is unknown. */
  speedSigmaMps?: number;
  source: OdometrySource;
  reverse?: boolean;
}

/** How well speed and turn rate are calibrated: one sigma each. */
export interface OdometryCalibration {
  speedScaleRelSigma: number;
  gyroBiasSigma: number;
  gyroScaleSigma: number;
}

/** A few steps of the same source and direction, as the map matcher moves by them. */
export interface OdometryChunk {
  t0Us: number;
  t1Us: number;
  dsM: number;
  dpsiRad: number;
  dsVar: number;
  dpsiVar: number;
  /** Distance and turn of all chunks up to the end of this one. */
  distanceM: number;
  turnRad: number;
  /** Only when every step was. */
  stopped: boolean;
  /** When any step was. */
  yawUnknown: boolean;
  speedUnknown: boolean;
  /** The largest of the steps. */
  speedSigmaMps: number;
  source: OdometrySource;
  reverse: boolean;
}

export interface OdometryTotals {
  distanceM: number;
  turnRad: number;
}

const NONE: readonly OdometryChunk[] = [];

/** Gathers dead-reckoning steps, which come a hundred times a second, into chunks for the map matcher. */
export class OdometryChunker {
  private readonly config: OdometryChunkConfig;
  private distanceM = 0;
  private turnRad = 0;

  // The chunk under way: one record reused for all, valid while `open`.
  private open = false;
  private readonly pending = {
    t0Us: 0,
    t1Us: 0,
    durationS: 0,
    dsM: 0,
    dpsiRad: 0,
    whiteVar: 0,
    stopped: false,
    yawUnknown: false,
    speedUnknown: false,
    speedSigmaMps: 0,
    source: 'relative' as OdometrySource,
    reverse: false,
  };
  private readonly calibration: OdometryCalibration = {
    speedScaleRelSigma: 0,
    gyroBiasSigma: 0,
    gyroScaleSigma: 0,
  };

  constructor(config: Partial<OdometryChunkConfig> = {}) {
    this.config = { ...DEFAULT_ODOMETRY_CHUNK, ...config };
  }

  /** Source of the chunk under way. */
  get pendingSource(): OdometrySource | null {
    return this.open ? this.pending.source : null;
  }

  /** Distance and turn of all finished chunks. */
  get totals(): OdometryTotals {
    return { distanceM: this.distanceM, turnRad: this.turnRad };
  }

  /** The chunks that this step finishes, oldest first: none, one or two. */
  add(step: OdometryStep, calibration: OdometryCalibration): readonly OdometryChunk[] {
    const reverse = step.reverse ?? false;
    const { pending, config } = this;
    const finished =
      this.open && (pending.source !== step.source || pending.reverse !== reverse) ? this.flush() : null;

    if (!this.open) this.begin(step, reverse);
    pending.t1Us = step.tUs;
    pending.durationS += step.dtS;
    pending.dsM += step.dsM;
    pending.dpsiRad += step.dpsiRad;
    pending.whiteVar += step.dpsiWhiteVar;
    pending.stopped &&= step.stopped;
    pending.yawUnknown ||= step.yawUnknown;
    pending.speedUnknown ||= step.speedUnknown;
    pending.speedSigmaMps = Math.max(pending.speedSigmaMps, step.speedSigmaMps ?? 0);
    this.calibration.speedScaleRelSigma = calibration.speedScaleRelSigma;
    this.calibration.gyroBiasSigma = calibration.gyroBiasSigma;
    this.calibration.gyroScaleSigma = calibration.gyroScaleSigma;

    const full = pending.dsM >= config.maxDistanceM || pending.durationS >= config.maxDurationS;
    if (!full) return finished ? [finished] : NONE;
    const last = this.flush()!;
    return finished ? [finished, last] : [last];
  }

  /** Ends the chunk under way. */
  flush(): OdometryChunk | null {
    if (!this.open) return null;
    this.open = false;
    const { t0Us, t1Us, durationS, dsM, dpsiRad, whiteVar } = this.pending;
    const { stopped, yawUnknown, speedUnknown, speedSigmaMps, source, reverse } = this.pending;
    const { speedScaleRelSigma, gyroBiasSigma, gyroScaleSigma } = this.calibration;
    this.distanceM += dsM;
    this.turnRad += dpsiRad;
    return {
      t0Us,
      t1Us,
      dsM,
      dpsiRad,
      dsVar: square(speedScaleRelSigma * dsM) + square(this.config.speedNoiseMps * durationS),
      dpsiVar: whiteVar + square(gyroBiasSigma * durationS) + square(gyroScaleSigma * dpsiRad),
      distanceM: this.distanceM,
      turnRad: this.turnRad,
      stopped,
      yawUnknown,
      speedUnknown,
      speedSigmaMps,
      source,
      reverse,
    };
  }

  private begin(step: OdometryStep, reverse: boolean): void {
    this.open = true;
    Object.assign(this.pending, {
      t0Us: step.tUs - step.dtS * 1_000_000,
      durationS: 0,
      dsM: 0,
      dpsiRad: 0,
      whiteVar: 0,
      stopped: true,
      yawUnknown: false,
      speedUnknown: false,
      speedSigmaMps: 0,
      source: step.source,
      reverse,
    });
  }
}

function square(x: number): number {
  return x * x;
}
