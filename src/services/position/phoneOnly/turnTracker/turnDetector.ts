import { wrap } from '../../../../nav/geo/angle';
import type { MotionStep } from '../motionStep';
import type { Hypothesis } from './hypothesis';
import type { TurnTrackerConfig } from './trackerConfig';

const RATE_TAU_S = 0.7;
const HEADING_TAU_S = 0.5;

/** A turn of the car, with the places where it may have begun. */
export interface DetectedTurn {
  startPsi: number;
  /** Measured metres at its beginning and at its middle. */
  startPhoneM: number;
  midPhoneM: number | null;
  startUs: number;
  snapshot: Hypothesis[];
}

/** The car's motion up to the end of a step. */
export interface TurnInput {
  /** Turn rate in rad/s and the heading that it has summed up to. */
  rate: number;
  psi: number;
  phoneM: number;
}

/** Parts the drive into steady stretches and turns. */
export class TurnDetector {
  private turn: DetectedTurn | null = null;
  /** The turn rate, smoothed. */
  private rateLp = 0;
  private steadyPsi = 0;
  private steadyForS = 0;

  constructor(private readonly config: TurnTrackerConfig) {}

  get turning(): boolean {
    return this.turn !== null;
  }

  /** Gives the turn that ends with this step. */
  detect(s: MotionStep, { rate, psi, phoneM }: TurnInput, snapshot: () => Hypothesis[]): DetectedTurn | null {
    const { config } = this;
    this.rateLp += (rate - this.rateLp) * Math.min(1, s.dtS / RATE_TAU_S);
    const isSteady = Math.abs(this.rateLp) < config.turnSteadyRateRad;
    const { turn } = this;
    if (!turn) {
      if (isSteady) this.steadyPsi += (psi - this.steadyPsi) * Math.min(1, s.dtS / HEADING_TAU_S);
      if (Math.abs(wrap(psi - this.steadyPsi)) >= config.turnStartRad) {
        const start = { startPsi: this.steadyPsi, startPhoneM: phoneM, startUs: s.tUs };
        this.turn = { ...start, midPhoneM: null, snapshot: snapshot() };
        this.steadyForS = 0;
      }
      return null;
    }
    this.steadyForS = isSteady ? this.steadyForS + s.dtS : 0;
    if (Math.abs(wrap(psi - turn.startPsi)) >= config.turnMinRad / 2) turn.midPhoneM ??= phoneM;
    const isOver =
      this.steadyForS >= config.turnSteadyS ||
      s.tUs - turn.startUs > config.turnMaxS * 1e6 ||
      phoneM - turn.startPhoneM > config.turnMaxM;
    if (!isOver) return null;
    this.turn = null;
    this.steadyPsi = psi;
    return turn;
  }
}
