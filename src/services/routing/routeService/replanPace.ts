import { DRIVER_WORD_M } from '../../../nav/mapmatch/navigator/navConfig';
import type { ShownPosition } from '../../position/shownPosition';
import type { GuidanceStep, PlanReason } from '../routeSnapshot';

const FIRST_WAIT_MS = 10_000;
const LONGEST_WAIT_MS = 160_000;
/** Who leaves a new plan within this time, and without having followed it, does not want it. */
const IGNORED_WITHIN_MS = 60_000;
/** Who has driven so far along a plan has followed it. */
const FOLLOWED_M = 100;

/** How the driver takes to new plans, and so how soon the next may come. Times are UTC ms. */
export class ReplanPace {
  private plannedAt = Number.NEGATIVE_INFINITY;
  private lastReason: PlanReason | null = null;
  /** Plans in a row that the driver ignored. */
  private streak = 0;
  private offSince: number | null = null;
  /** How far the newest plan was followed. */
  private followedM = 0;
  /** When a plan was last out of the question, so that nothing was searched for. */
  private refusedAt = Number.NEGATIVE_INFINITY;

  get hasFollowed(): boolean {
    return this.followedM >= FOLLOWED_M;
  }

  /** A plan is about to be searched for. True when the driver keeps to a way of their own. */
  planned(reason: PlanReason, nowMs: number): boolean {
    this.holdTimesInPast(nowMs);
    const { hasFollowed, offSince } = this;
    const wasIgnored = offSince !== null && offSince - this.plannedAt < IGNORED_WITHIN_MS && !hasFollowed;
    const isOwnWay = reason === 'off-route' && this.lastReason === 'off-route' && !hasFollowed;
    this.streak = reason === 'off-route' && wasIgnored ? this.streak + 1 : 0;
    this.lastReason = reason;
    this.plannedAt = nowMs;
    this.offSince = null;
    this.followedM = 0;
    return isOwnWay;
  }

  refused(nowMs: number): void {
    this.refusedAt = nowMs;
  }

  drove({ state, alongM }: GuidanceStep, nowMs: number): void {
    if (state === 'on') this.followedM = Math.max(this.followedM, alongM);
    if (state === 'off') this.offSince ??= nowMs;
  }

  /** Whether the route may be planned anew now that the car has left it: each time that is in vain the wait doubles. */
  allowsPlan(position: ShownPosition, nowMs: number): boolean {
    const { mapMatch, parkedOffRoad, sinceDriverM = Number.POSITIVE_INFINITY } = position;
    // Off every road there is nothing to plan from, unless the driver or a parked car says that this is no mistake.
    if (mapMatch === 'offroad' && !parkedOffRoad && sinceDriverM >= DRIVER_WORD_M) return false;
    this.holdTimesInPast(nowMs);
    const waitMs = Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** this.streak);
    return nowMs - this.plannedAt >= waitMs && nowMs - this.refusedAt >= FIRST_WAIT_MS;
  }

  /** A clock set back must not make the wait longer. */
  private holdTimesInPast(nowMs: number): void {
    this.plannedAt = Math.min(this.plannedAt, nowMs);
    this.refusedAt = Math.min(this.refusedAt, nowMs);
    if (this.offSince !== null) this.offSince = Math.min(this.offSince, nowMs);
  }
}
