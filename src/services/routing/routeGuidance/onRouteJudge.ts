import type { GuidanceStep } from '../routeSnapshot';
import type { Seen } from './carOnLine';
import type { GuidanceFix, GuidanceSettings } from './guidanceSettings';

/** Judges from position to position whether the car is still on its route, and whether that is known at all. */
export class OnRouteJudge {
  /** Whether the dot can tell of the next maneuver, and when it was last seen so. */
  private sure: { is: boolean; seenMs: number } | null = null;
  /** When it was last known whether the car is on its route. */
  private seenMs = Number.NEGATIVE_INFINITY;
  private offRoute: { sinceMs: number; drivenM: number } | null = null;

  constructor(
    private readonly settings: GuidanceSettings,
    /** The car has been on this route. */
    private joined: boolean,
  ) {}

  /** The dot has to know the more the nearer the next maneuver is, and near the end the car may be parked. */
  stateOf(
    fix: GuidanceFix,
    { offM, isOn, movedM, lostM }: Seen,
    { toNextM, remainingM }: Pick<GuidanceStep, 'toNextM' | 'remainingM'>,
  ): Exclude<GuidanceStep['state'], 'arrived'> {
    const isSure = this.isSure(fix, toNextM);
    const isExact = fix.speaksFromM === 0;
    if (isOn) {
      if (isExact) {
        this.seenMs = fix.tMs;
        this.offRoute = null;
        this.joined = true;
      }
      return isSure ? 'on' : 'unsure';
    }
    if (!isExact || !fix.reliable || fix.mapMatch === 'init') return 'unsure';
    if (fix.mapMatch === 'multimodal') return this.wasJustSeen(fix) ? 'leaving' : 'unsure';
    // A lost car may have stopped before it is found: it has come so far from its route, unseen.
    this.offRoute ??= { sinceMs: fix.tMs, drivenM: Math.min(lostM, offM) };
    this.offRoute.drivenM += movedM;
    this.seenMs = fix.tMs;
    // The clock may have been set back.
    this.offRoute.sinceMs = Math.min(this.offRoute.sinceMs, fix.tMs);
    const hasLeft =
      fix.tMs - this.offRoute.sinceMs >= this.settings.offHoldS * 1000 &&
      this.offRoute.drivenM >= this.offHoldM(fix, remainingM);
    return hasLeft ? 'off' : 'leaving';
  }

  /** How far the car has to drive off the route until that is believed. */
  private offHoldM({ speedMps }: GuidanceFix, remainingM: number): number {
    const { offHoldM, joinHoldM, waitHoldM, standingMps, arriveNearEndM } = this.settings;
    if (!this.joined) return joinHoldM;
    // Near the end it may be parked.
    const isWaiting = speedMps !== undefined && speedMps < standingMps && remainingM > arriveNearEndM;
    return isWaiting ? waitHoldM : offHoldM;
  }

  /** At the junction where it leaves the route a car may seem to be in two places for a moment. */
  private wasJustSeen({ tMs }: GuidanceFix): boolean {
    return Math.abs(tMs - this.seenMs) < this.settings.twoPlacesS * 1000;
  }

  /** Whether the dot can tell the driver of the next maneuver, and could for a moment. */
  private isSure({ tMs, speaksFromM }: GuidanceFix, toNextM: number): boolean {
    const { sureHoldS, stillSureM } = this.settings;
    const { sure } = this;
    const is = speaksFromM <= (sure?.is ? Math.max(toNextM, stillSureM) : toNextM);
    if (!sure || !is || sure.is || tMs - sure.seenMs >= sureHoldS * 1000) this.sure = { is, seenMs: tMs };
    // The clock may have been set back.
    else sure.seenMs = Math.min(sure.seenMs, tMs);
    return this.sure!.is;
  }
}
