import { acos, clamp } from '../../../nav/geo/portableMath';
import { across, add, dot, length, times, unit, type Vector, ZERO } from '../../../nav/geo/vector';
import type { ImuSpeedConfig } from './imuSpeedConfig';
import { towards } from './levelling';
import type { PhoneMount } from './phoneMount';

const UP_TAU_S = 10;
/** A stored mount is compared once the up direction has settled for so long. */
const SETTLE_S = 3;
/** A stored mount counts for no more turning than this, so that a few turns can correct it. */
const STORED_TURN_S = 20;

/**
 * Learns which way the car's left lies for the phone. In a turn the car is pushed to the inside: the push
 * times the turn rate points left, whichever way the turn goes.
 */
export class MountLearner {
  private leftSum: Vector = ZERO;
  private leftAbsSum = 0;
  private turnS = 0;
  private up: Vector | null = null;
  private settledS = 0;
  private handled = false;
  private comparedStored = false;

  constructor(
    private readonly config: ImuSpeedConfig,
    private readonly stored: PhoneMount | null,
  ) {}

  /** The phone is in a hand. */
  pickUp(): void {
    this.handled = true;
  }

  /** Takes the up direction of a phone in its mount. True: it came back another way, all is forgotten. */
  settle(up: Vector, dtS: number): boolean {
    const moved = this.handled && this.up !== null && angleBetween(up, this.up) > this.config.axisResetRad;
    if (moved) this.forget();
    this.handled = false;
    if (this.up) {
      this.settledS += dtS;
      this.up = unit(towards(this.up, up, Math.min(1, dtS / UP_TAU_S)));
    } else {
      this.up = up;
      this.settledS = 0;
    }
    return moved;
  }

  private forget(): void {
    this.leftSum = ZERO;
    this.leftAbsSum = 0;
    this.turnS = 0;
    this.up = null;
    this.comparedStored = false;
  }

  /** Begins with the mount of an earlier drive, if the phone still leans the same way. */
  recall(): void {
    const { stored } = this;
    if (!stored || !this.up || this.comparedStored || this.settledS < SETTLE_S) return;
    const turnS = Math.min(stored.turnS, STORED_TURN_S);
    if (this.turnS >= turnS) return;
    this.comparedStored = true;
    if (angleBetween(this.up, stored.up) > this.config.axisResetRad) return;
    this.turnS = turnS;
    this.leftAbsSum = stored.absPerS * turnS;
    this.leftSum = times(stored.left, stored.agreement * this.leftAbsSum);
  }

  /** `left`: towards the car's left, and at most `weight` long. */
  learn(left: Vector, weight: number, seconds: number): void {
    this.leftSum = add(this.leftSum, left);
    this.leftAbsSum += weight;
    this.turnS += seconds;
  }

  /** The car's left, level; no direction before anything was learnt. */
  leftOn(up: Vector): Vector {
    return unit(across(this.leftSum, up));
  }

  get absPerS(): number | undefined {
    return this.turnS > 0 ? this.leftAbsSum / this.turnS : undefined;
  }

  private get agreement(): number {
    return this.leftAbsSum > 0 ? length(this.leftSum) / this.leftAbsSum : 0;
  }

  get locked(): boolean {
    const { axisMinTurnS, axisMinAgreement } = this.config;
    return this.turnS >= axisMinTurnS && this.agreement >= axisMinAgreement;
  }

  get mount(): PhoneMount | null {
    if (!this.locked || !this.up) return null;
    const { up, agreement, turnS } = this;
    return { up, left: unit(this.leftSum), agreement, turnS, absPerS: this.absPerS! };
  }
}

function angleBetween(a: Vector, b: Vector): number {
  return acos(clamp(dot(a, b), -1, 1));
}
