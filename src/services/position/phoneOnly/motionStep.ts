/** What the phone's sensors say about a tenth of a second of driving. */
export interface MotionStep {
  /** End of the step. */
  tUs: number;
  dtS: number;
  /** Absent while nobody can tell. */
  speedMps?: number;
  /** Mean turn rate in rad/s, positive for a left turn. */
  yawRate: number;
  /** False when the phone was handled. */
  valid: boolean;
  stopped: boolean;
  /** The phone shakes like one in a moving car. */
  moving: boolean;
}

export interface ReckonerConfig {
  /** Time constant of the gyro bias, which is learnt while the car stands. */
  biasTauS: number;
  /** After so long without a speed, `unknownSpeedMps` is assumed. */
  unknownHoldS: number;
  /** The speed that is assumed when none has been known for long. */
  unknownSpeedMps: number;
}

/** What one step adds to heading and distance. */
export interface ReckonedStep {
  /** Turn rate in rad/s, positive to the right like a heading. */
  rate: number;
  speedMps: number;
  /** Measured, not carried on or assumed. */
  isKnown: boolean;
  isAssumed: boolean;
}

/** Carries heading and speed on from step to step. */
export class StepReckoner {
  /** Heading since the beginning: a sum that is never wrapped, so that a roundabout counts as a full turn. */
  psi = 0;
  private bias = 0;
  private lastSpeedMps = 0;
  private unknownForS = 0;

  constructor(private readonly config: ReckonerConfig) {}

  add({ dtS, speedMps, yawRate, valid, stopped, moving }: MotionStep): ReckonedStep {
    const { biasTauS, unknownHoldS, unknownSpeedMps } = this.config;
    if (stopped) this.bias += (yawRate - this.bias) * Math.min(1, dtS / biasTauS);
    const rate = valid && !stopped ? this.bias - yawRate : 0;
    this.psi += rate * dtS;

    const isKnown = speedMps !== undefined;
    if (isKnown) this.lastSpeedMps = Math.max(0, speedMps);
    this.unknownForS = isKnown || stopped ? 0 : this.unknownForS + dtS;
    const isAssumed = this.unknownForS > unknownHoldS && moving;
    const carriedMps = isAssumed ? unknownSpeedMps : moving || isKnown ? this.lastSpeedMps : 0;
    return { rate, speedMps: stopped ? 0 : carriedMps, isKnown, isAssumed };
  }

  copy(config: ReckonerConfig): StepReckoner {
    const { psi, bias, lastSpeedMps, unknownForS } = this;
    return Object.assign(new StepReckoner(config), { psi, bias, lastSpeedMps, unknownForS });
  }
}
