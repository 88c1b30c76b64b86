import type { OdometryChunk, OdometryTotals } from '../odometry';
import type { MapMatchConfig } from './mapMatchConfig';
import { TurnLog } from './turnLog';

/** How far the car has driven and turned, clockwise, by the running totals of its odometry. */
export class Odometer {
  distanceM = 0;
  speedMps = 0;
  lastYawUnknownM = Number.NEGATIVE_INFINITY;
  private turnRad = 0;
  private turnVarSum = 0;
  private readonly recentTurns = new TurnLog();
  // Readings from when car and roads were last compared.
  private comparedM = 0;
  private comparedTurnRad = 0;
  private comparedVar = 0;
  // Readings from when the car last drove straight.
  private straightM = 0;
  private straightTurnRad = 0;

  constructor(private readonly config: MapMatchConfig) {}

  read({ t0Us, t1Us, dsM, dpsiVar, distanceM, turnRad, yawUnknown }: OdometryChunk): void {
    this.turnVarSum += dpsiVar;
    if (yawUnknown) this.lastYawUnknownM = distanceM;
    const seconds = (t1Us - t0Us) / 1e6;
    if (seconds > 0) this.speedMps = dsM / seconds;
    this.distanceM = distanceM;
    this.turnRad = turnRad;
  }

  /** A new cloud knows nothing of what the car did before. */
  restart({ distanceM, turnRad }: OdometryTotals): void {
    this.distanceM = distanceM;
    this.turnRad = turnRad;
    this.recentTurns.clear();
    this.compared();
    this.droveStraight();
  }

  /** Remembers the newest reading for `turnOver`. */
  logTurn(): void {
    const keptM = Math.max(this.config.uTurnWindowM, this.config.straightWindowM);
    this.recentTurns.push(this.distanceM, this.turnRad, this.distanceM - keptM);
  }

  /** How far the car has turned over the last `windowM`. */
  turnOver(windowM: number): number {
    return this.recentTurns.length === 0
      ? 0
      : this.turnRad - this.recentTurns.turnAt(this.distanceM - windowM);
  }

  /** False also while too little was driven to tell. */
  get isStraight(): boolean {
    const { straightWindowM, straightTurnRad } = this.config;
    if (this.recentTurns.length === 0 || this.recentTurns.oldestM > this.distanceM - straightWindowM)
      return false;
    return Math.abs(this.turnOver(straightWindowM)) < straightTurnRad;
  }

  /** Turns are compared from here on. */
  compared(): void {
    this.comparedM = this.distanceM;
    this.comparedTurnRad = this.turnRad;
    this.comparedVar = this.turnVarSum;
  }

  droveStraight(): void {
    this.straightM = this.distanceM;
    this.straightTurnRad = this.turnRad;
  }

  get sinceComparedM(): number {
    return this.distanceM - this.comparedM;
  }

  get turnSinceComparedRad(): number {
    return this.turnRad - this.comparedTurnRad;
  }

  get turnVarSinceCompared(): number {
    return Math.max(0, this.turnVarSum - this.comparedVar);
  }

  get knowsTurnSinceCompared(): boolean {
    return this.lastYawUnknownM < this.comparedM;
  }

  get turnSinceStraightRad(): number {
    return this.turnRad - this.straightTurnRad;
  }

  get knowsTurnSinceStraight(): boolean {
    return this.lastYawUnknownM < this.straightM;
  }
}
