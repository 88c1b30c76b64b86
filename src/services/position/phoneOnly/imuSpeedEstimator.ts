import { clamp } from '../../../nav/geo/portableMath';
import { across, add, cross, dot, length, times, unit, type Vector, ZERO } from '../../../nav/geo/vector';
import { type ImuConfig, ImuProcessor, type ImuReading, type ImuSample } from '../../../nav/mapmatch/imu';
import { BoxMean } from './boxMean';
import { DEFAULT_IMU_SPEED_CONFIG, type ImuSpeedConfig } from './imuSpeedConfig';
import { Levelling, upFromGravity } from './levelling';
import { MountLearner } from './mountLearner';
import type { PhoneMount } from './phoneMount';
import { SpeedFilter } from './speedFilter';
import { Stillness } from './stillness';

export interface ImuSpeedReading {
  tUs: number;
  /** Negative in reverse; absent while nobody can tell. */
  speedMps?: number;
  sigmaMps: number;
  stopped: boolean;
  /** It is known how the phone sits in the car. */
  axisLocked: boolean;
  /** 1 forwards, −1 in reverse, 0 not known yet. */
  direction: -1 | 0 | 1;
  /** Measured in a turn just now. */
  turnSpeedMps?: number;
  /** rad/s, positive for a left turn. */
  yawRate: number;
  /** False while the phone is handled. */
  valid: boolean;
  accelAlongMS2?: number;
  vibrationMS2: number;
}

export const MAX_SAMPLE_S = 0.1;
/** What a pull-away counts for before any turn has set the measure, per second. */
const PULL_AWAY_WEIGHT = 0.5;

/** The car's axes in those of the phone. */
interface CarAxes {
  left: Vector;
  forward: Vector;
}

/**
 * Estimates the car's speed from the phone's motion sensors alone. It integrates the acceleration along the
 * car, and keeps the sum honest with what else tells the speed: a phone that lies quiet stands, and a curve
 * presses sideways by turn rate times speed.
 */
export class ImuSpeedEstimator {
  private readonly config: ImuSpeedConfig;
  private readonly imu: ImuProcessor;
  private readonly levelling: Levelling;
  private readonly learner: MountLearner;
  private readonly stillness: Stillness;
  private readonly filter: SpeedFilter;
  /** Horizontal acceleration x, y, z and yaw rate. */
  private readonly turning: BoxMean;
  private tUs: number | null = null;
  private movingS = 0;
  private pullSum: Vector = ZERO;
  private direction: -1 | 0 | 1 = 0;
  /** What the car is known to accelerate, for the next sample's levelling. */
  private ofCar: Vector = ZERO;

  constructor(
    config: Partial<ImuSpeedConfig> = {},
    imuConfig: Partial<ImuConfig> = {},
    stored: PhoneMount | null = null,
  ) {
    this.config = { ...DEFAULT_IMU_SPEED_CONFIG, ...config };
    this.imu = new ImuProcessor(imuConfig);
    this.levelling = new Levelling(this.config);
    this.learner = new MountLearner(this.config, stored);
    this.stillness = new Stillness(this.config);
    this.filter = new SpeedFilter(this.config);
    this.turning = new BoxMean(4, this.config.windowS);
  }

  /** How the phone sits in its mount, once that is known. */
  get mount(): PhoneMount | null {
    return this.learner.mount;
  }

  process(sample: ImuSample): ImuSpeedReading {
    const { filter, learner, stillness } = this;
    const reading = this.imu.process(sample);
    const { yawRate, valid } = reading;
    const dtS = this.tUs === null ? 0 : clamp((sample.tUs - this.tUs) / 1e6, 0, MAX_SAMPLE_S);
    this.tUs = sample.tUs;

    const state = { dtS, valid, stopped: stillness.stopped, ofCar: this.ofCar };
    const { up, horizontal } = this.levelling.process(sample, state);
    const measuredUp = upFromGravity(sample.gravity);
    this.followMount(measuredUp, horizontal, reading, dtS);
    stillness.process(dtS, { userAccel: sample.userAccel, up: measuredUp, horizontal, quiet: reading.quiet });
    const { stopped, vibrationMS2 } = stillness;

    const axes = this.axesOn(up);
    const axisLocked = learner.locked;
    const accelAlongMS2 = axisLocked ? dot(horizontal, axes.forward) - filter.biasMS2 : undefined;
    filter.predict(dtS, valid && accelAlongMS2 !== undefined ? accelAlongMS2 : null);
    const turnSpeedMps = this.measure(axes, axisLocked, { dtS, valid });

    const movedS = this.movingS;
    this.movingS = stopped ? 0 : movedS + dtS;
    this.learnFromPullAway(up, horizontal, { dtS, movedS, valid });
    this.judgeDirection(turnSpeedMps);
    this.ofCar = axisLocked && valid && !stopped ? this.accelerationOfCar(axes, horizontal, yawRate) : ZERO;

    const isKnown = filter.known && (learner.locked || stopped);
    return {
      tUs: sample.tUs,
      speedMps: isKnown ? filter.speedMps : undefined,
      sigmaMps: filter.sigmaMps,
      stopped,
      axisLocked,
      direction: this.direction,
      turnSpeedMps,
      yawRate,
      valid,
      accelAlongMS2,
      vibrationMS2,
    };
  }

  private followMount(up: Vector, horizontal: Vector, { valid, yawRate }: ImuReading, dtS: number): void {
    if (!valid) {
      this.learner.pickUp();
      this.turning.reset();
      return;
    }
    if (this.learner.settle(up, dtS)) this.filter.forgetBias();
    this.turning.push(dtS, [...horizontal, yawRate]);
    this.learner.recall();
  }

  private axesOn(up: Vector): CarAxes {
    const left = this.learner.leftOn(up);
    return { left, forward: cross(left, up) };
  }

  /** Takes what tells the speed beside the sum of the acceleration. Gives the speed measured in a turn. */
  private measure(
    { left }: CarAxes,
    axisLocked: boolean,
    { dtS, valid }: { dtS: number; valid: boolean },
  ): number | undefined {
    const { config, filter, turning, learner } = this;
    if (this.stillness.stopped) {
      filter.update(0, config.zuptSigmaMps);
      filter.known = true;
      this.direction = 0;
      return undefined;
    }
    let turnSpeedMps: number | undefined;
    if (valid && turning.full) {
      const yawRate = turning.mean(3);
      const push: Vector = [turning.mean(0), turning.mean(1), turning.mean(2)];
      const isTurn = Math.abs(yawRate) >= config.turnRateRadS;
      if (isTurn) {
        learner.learn(times(push, yawRate * dtS), Math.abs(yawRate) * length(push) * dtS, dtS);
      }
      if (axisLocked && Math.abs(yawRate) >= config.curveRateRadS) {
        const sideways = dot(push, left);
        filter.update(sideways, config.curveNoiseMS2 + config.curveShare * Math.abs(sideways), yawRate);
        filter.known = true;
        if (isTurn) turnSpeedMps = sideways / yawRate;
      }
    }
    if (config.priorSigmaMps > 0 && axisLocked && this.movingS >= config.priorAfterS && dtS > 0) {
      // The same weight per second, however often the phone samples.
      filter.update(config.priorSpeedMps, config.priorSigmaMps / Math.sqrt(dtS));
    }
    return turnSpeedMps;
  }

  private learnFromPullAway(
    up: Vector,
    horizontal: Vector,
    { dtS, movedS, valid }: { dtS: number; movedS: number; valid: boolean },
  ): void {
    const { pullAwayS, pullAwayMinMS2, pullAwayTurnS } = this.config;
    if (this.stillness.stopped || !valid) {
      this.pullSum = ZERO;
      return;
    }
    if (this.movingS <= pullAwayS) {
      this.pullSum = add(this.pullSum, times(horizontal, dtS));
      return;
    }
    if (movedS > pullAwayS || pullAwayTurnS <= 0) return;
    const pull = across(times(this.pullSum, 1 / pullAwayS), up);
    if (length(pull) < pullAwayMinMS2) return;
    const { learner, filter } = this;
    const wasLocked = learner.locked;
    const weight = (learner.absPerS ?? PULL_AWAY_WEIGHT) * pullAwayTurnS;
    learner.learn(times(unit(cross(up, pull)), weight), weight, pullAwayTurnS);
    if (!wasLocked && learner.locked) filter.set(Math.max(0, dot(this.pullSum, this.axesOn(up).forward)));
  }

  /** Only after a stop may a car go backwards, and then neither far nor fast. */
  private judgeDirection(turnSpeedMps: number | undefined): void {
    if (this.stillness.stopped) return;
    const { filter, config } = this;
    if (this.direction === 0) {
      if (this.movingS > config.reverseWindowS) this.direction = 1;
      else if (Math.abs(filter.speedMps) >= config.reverseStartMps) {
        this.direction = filter.speedMps > 0 ? 1 : -1;
      }
    }
    if (this.direction === -1 && turnSpeedMps !== undefined && turnSpeedMps >= config.reverseEndMps) {
      this.direction = 1;
    }
    if (this.direction * filter.speedMps < 0) filter.speedMps = 0;
  }

  private accelerationOfCar({ left, forward }: CarAxes, horizontal: Vector, yawRate: number): Vector {
    const { speedMps, biasMS2 } = this.filter;
    const along = this.config.levelAlong ? dot(horizontal, forward) - biasMS2 : 0;
    return add(times(forward, along), times(left, speedMps * yawRate));
  }
}
