import { angleBetween, rad } from '../../nav/geo/angle';
import { type LatLon, LocalFrame } from '../../nav/geo/frame';
import { haversineM } from '../../nav/geo/geodesy';
import type { MapMatchState } from '../../nav/mapmatch/particles/output';
import type { Maneuver } from './maneuver';
import { MeasuredLine } from './measuredLine';
import type { PlanStop, RoutePlan } from './routePlan';
import type { GuidanceStep } from './routeSnapshot';
import { elapsedS } from './search/tripSearch';

export const DEFAULT_GUIDANCE = {
  /** Within this distance of the route the car is never off it. */
  offMinM: 40,
  /** An uncertain car is not off the route within this many times the radius of its uncertainty. */
  offAccuracyFactor: 1.5,
  /** The car is off the route for so long and so far before that is believed. */
  offHoldS: 4,
  offHoldM: 30,
  /** In place of `offHoldM`, while the car still has to reach the route for the first time. */
  joinHoldM: 200,
  /** In place of `offHoldM`, while the car stands: whoever pulls over after a missed turn waits for the new way. */
  waitHoldM: 1,
  /** A slower car stands. */
  standingMps: 1,
  /** The car is looked for this far behind and ahead of its last place on the route. */
  backM: 100,
  aheadM: 300,
  /** A place of the route counts as farther off by this share of its distance from where the car should be. */
  strayShare: 0.1,
  /** Slower than this, a heading says little. */
  headingMinSpeedMps: 3,
  /** How far the road may turn from the car's heading. */
  headingTolRad: rad(75),
  /** A car this far from the road and getting farther by such a share of its way has missed the turn into it. */
  missedM: 12,
  missedShare: 0.2,
  /** The destination or a stop is reached within this distance of it. */
  arriveM: 30,
  /** The car arrives only with less than this left to drive: the road may pass close by long before its end. */
  arriveNearEndM: 300,
  /** A maneuver stays the next one until the car is this far beyond it. */
  passedM: 10,
  /** Two maneuvers this close are told together. */
  thenM: 120,
  /** A stop that was not reached is behind the car from here on. */
  passStopM: 100,
  /** While nothing is known of the car it may drive on as fast as this. */
  lostMps: 40,
  /** So long the dot has to know the way again: what the driver reads must not come and go. */
  sureHoldS: 2,
  /** Nor must it between the rare fixes of poor satellites: a dot that knew the way still does while it speaks from here on. */
  stillSureM: 520,
  /** A car that seems to be in two places for less is still where it was. */
  twoPlacesS: 3,
};

/** After a longer gap the speed says nothing about the way driven in between. */
export const LONGEST_GAP_S = 10;

export type GuidanceSettings = typeof DEFAULT_GUIDANCE;

export interface GuidanceFix extends LatLon {
  /** UTC. */
  tMs: number;
  accuracyM: number;
  headingRad?: number;
  speedMps?: number;
  mapMatch?: MapMatchState;
  /** False for a plain satellite fix that may be jammed or spoofed. */
  reliable: boolean;
  /** From how many metres ahead on the dot can tell the driver of a place. */
  speaksFromM: number;
}

/** A place on the drawn line, in line metres, and how far the car is from it. */
interface Match {
  lineM: number;
  offM: number;
  /** By how many metres that grows with each metre driven, if that is known. */
  growth: number;
}

/** What one position says of the car on its route. */
interface Seen {
  /** Metres to the nearest stretch of the route. */
  offM: number;
  isOn: boolean;
  /** The dot knows the car's junction. */
  isExact: boolean;
  /** The dot knows enough to tell the driver of the next maneuver. */
  isSure: boolean;
  remainingM: number;
  movedM: number;
}

/** Follows the car along one plan. It tells what it sees; what to do about it is for others to decide. */
export class RouteGuidance {
  private readonly settings: GuidanceSettings;
  private readonly line: MeasuredLine;
  private matchedM = 0;
  private sinceMatchM = 0;
  /** How far the car may be from there since the dot last knew its junction. */
  private lostM = 0;
  /** Whether the dot can tell of the next maneuver, and when it was last seen so. */
  private sure: { is: boolean; seenMs: number } | null = null;
  private lastFix: GuidanceFix | null = null;
  /** When it was last known whether the car is on its route. */
  private seenMs = Number.NEGATIVE_INFINITY;
  private offRoute: { sinceMs: number; drivenM: number } | null = null;
  private joined: boolean;
  private readonly reachedStops: number[] = [];
  private readonly passedStops: number[] = [];
  private lastStep: GuidanceStep | null = null;

  /** `joined`: the car is on this route from the start. */
  constructor(
    readonly plan: RoutePlan,
    readonly maneuvers: Maneuver[],
    settings: Partial<GuidanceSettings> = {},
    { joined = false }: { joined?: boolean } = {},
  ) {
    this.settings = { ...DEFAULT_GUIDANCE, ...settings };
    this.line = new MeasuredLine(plan);
    this.joined = joined;
  }

  /** Null before the first position. */
  get step(): GuidanceStep | null {
    return this.lastStep;
  }

  update(fix: GuidanceFix): GuidanceStep {
    if (this.lastStep?.state === 'arrived') return this.lastStep;
    const { settings, line, plan } = this;
    const { dtS, movedM } = this.moveTo(fix);
    const toleranceM = Math.max(settings.offMinM, settings.offAccuracyFactor * fix.accuracyM);
    const isExact = fix.speaksFromM === 0;
    if (!isExact) this.lose(fix, dtS);
    const reachM = settings.aheadM + 3 * (fix.speedMps ?? 0) * dtS + 1.5 * this.sinceMatchM + this.lostM;
    const match = this.match(fix, this.matchedM - settings.backM - this.lostM, this.matchedM + reachM);
    const offM = match?.offM ?? Number.POSITIVE_INFINITY;
    const isOn = offM <= toleranceM && Number.isFinite(fix.speaksFromM);
    if (match && isOn && !this.isPastTurn(match, fix)) {
      this.matchedM = match.lineM;
      this.sinceMatchM = 0;
      if (isExact) this.lostM = 0;
    }
    const alongM = this.matchedM / line.scale;
    const remainingM = Math.max(0, (line.lengthM - this.matchedM) / line.scale);
    if (isExact) this.examineStops(fix, alongM, isOn);
    const ahead = this.maneuverAhead(alongM);
    const isSure = this.isSure(fix, ahead.toNextM);
    const state = this.stateOf(fix, { offM, isOn, isExact, isSure, remainingM, movedM });
    const atS = elapsedS(plan, alongM);
    this.lastStep = {
      state,
      alongM,
      offM,
      remainingM,
      remainingS: Math.max(0, plan.durationS - atS),
      ...this.stopAhead(alongM, atS),
      reachedStops: [...this.reachedStops],
      passedStops: [...this.passedStops],
      ...ahead,
      passedIndex: line.indexAt(this.matchedM),
      progressAt: line.pointAt(this.matchedM),
    };
    return this.lastStep;
  }

  private moveTo(fix: GuidanceFix): { dtS: number; movedM: number } {
    const last = this.lastFix;
    this.lastFix = fix;
    if (!last) {
      // The car drove on while the plan was made.
      const [start = fix] = this.plan.coordinates;
      this.sinceMatchM = haversineM(start, fix);
      return { dtS: 0, movedM: 0 };
    }
    const dtS = Math.max(0, (fix.tMs - last.tMs) / 1000);
    const isMeasured = fix.speedMps !== undefined && dtS <= LONGEST_GAP_S;
    const movedM = isMeasured ? fix.speedMps! * dtS : haversineM(last, fix);
    this.sinceMatchM += movedM;
    return { dtS, movedM };
  }

  /** A dot that knows little may be off by as much as it says, and one that knows nothing by what the car can have driven. */
  private lose({ speaksFromM, accuracyM }: GuidanceFix, dtS: number): void {
    if (Number.isFinite(speaksFromM)) this.lostM = Math.max(this.lostM, accuracyM);
    else this.lostM += this.settings.lostMps * dtS;
  }

  /** Beside the road that it should have turned into, the car seems to come along on it for a while. */
  private isPastTurn({ offM, growth }: Match, { accuracyM }: GuidanceFix): boolean {
    const { missedM, missedShare, offAccuracyFactor } = this.settings;
    return growth > missedShare && offM > Math.max(missedM, offAccuracyFactor * accuracyM);
  }

  /**
   * The nearest place of the route between two line distances that runs the car's way. A route that comes back along the
   * same road, or crosses itself by a ramp, has two: then it is the one that the car can have reached.
   */
  private match(fix: GuidanceFix, fromM: number, toM: number): Match | null {
    const { points, cum } = this.line;
    const { headingMinSpeedMps, headingTolRad, strayShare } = this.settings;
    // The destination is where the car set out, and both may lie beside the road.
    if (this.line.lengthM === 0) return { lineM: 0, offM: haversineM(fix, points[0]), growth: 0 };
    const heading = (fix.speedMps ?? 0) >= headingMinSpeedMps ? fix.headingRad : undefined;
    const frame = new LocalFrame(fix);
    const expectedM = this.matchedM + this.sinceMatchM;
    let best = this.startToTurnAt(fix, heading);
    let leastM = best?.offM ?? Number.POSITIVE_INFINITY;
    const first = this.line.indexAt(fromM);
    for (let i = first; i + 1 < points.length && cum[i] <= toM; i++) {
      const lengthM = cum[i + 1] - cum[i];
      if (cum[i + 1] < fromM || lengthM === 0) continue;
      const [e, n] = frame.toEnu(points[i]);
      const [endE, endN] = frame.toEnu(points[i + 1]);
      const [de, dn] = [endE - e, endN - n];
      if (heading !== undefined && angleBetween(Math.atan2(de, dn), heading) > headingTolRad) continue;
      const t = Math.min(1, Math.max(0, -(e * de + n * dn) / (de * de + dn * dn)));
      const [toE, toN] = [e + t * de, n + t * dn];
      const offM = Math.hypot(toE, toN);
      const lineM = cum[i] + t * lengthM;
      const seemsOffM = offM + strayShare * Math.max(0, Math.abs(lineM - expectedM) - this.lostM);
      if (seemsOffM >= leastM) continue;
      leastM = seemsOffM;
      const ahead = heading === undefined ? 0 : Math.sin(heading) * toE + Math.cos(heading) * toN;
      best = { lineM, offM, growth: offM > 0 ? -ahead / offM : 0 };
    }
    return best;
  }

  /** Where the route begins with a turnaround, the driver has yet to hear of it and drives the other way. */
  private startToTurnAt(fix: GuidanceFix, heading: number | undefined): Match | null {
    const isTurning = this.plan.startTurnaround && this.matchedM <= this.settings.passedM;
    if (!isTurning || heading === undefined) return null;
    return { lineM: this.matchedM, offM: haversineM(fix, this.line.points[0]), growth: 0 };
  }

  private examineStops(fix: GuidanceFix, alongM: number, isOn: boolean): void {
    const { arriveM, arriveNearEndM, passStopM } = this.settings;
    const isThere = ({ lat, lon, point }: PlanStop) =>
      haversineM(fix, { lat, lon }) <= arriveM || haversineM(fix, point) <= arriveM;
    for (const [i, stop] of this.plan.stops?.entries() ?? []) {
      if (this.isBehind(i)) continue;
      const aheadM = stop.atM - alongM;
      if (aheadM > arriveNearEndM) return;
      const awayM = Math.abs(aheadM);
      if ((isOn && awayM <= arriveM) || (awayM <= arriveNearEndM && isThere(stop))) this.reachedStops.push(i);
      else if (isOn && -aheadM > passStopM) this.passedStops.push(i);
    }
  }

  private isBehind(stop: number): boolean {
    return this.reachedStops.includes(stop) || this.passedStops.includes(stop);
  }

  private stateOf(
    fix: GuidanceFix,
    { offM, isOn, isExact, isSure, remainingM, movedM }: Seen,
  ): GuidanceStep['state'] {
    const { arriveM, arriveNearEndM, offHoldS } = this.settings;
    const end = this.plan.coordinates.at(-1);
    if (isExact && isOn && remainingM <= arriveM) return 'arrived';
    if (isExact && end && remainingM <= arriveNearEndM && haversineM(fix, end) <= arriveM) return 'arrived';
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
    this.offRoute ??= { sinceMs: fix.tMs, drivenM: Math.min(this.lostM, offM) };
    this.offRoute.drivenM += movedM;
    this.seenMs = fix.tMs;
    // The clock may have been set back.
    this.offRoute.sinceMs = Math.min(this.offRoute.sinceMs, fix.tMs);
    const hasLeft =
      fix.tMs - this.offRoute.sinceMs >= offHoldS * 1000 &&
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

  private stopAhead(alongM: number, atS: number): Pick<GuidanceStep, 'nextStop' | 'toStopM' | 'toStopS'> {
    const { stops = [] } = this.plan;
    const nextStop = stops.findIndex((_, i) => !this.isBehind(i));
    if (nextStop < 0) return { nextStop: null, toStopM: 0, toStopS: 0 };
    const stop = stops[nextStop];
    return {
      nextStop,
      toStopM: Math.max(0, stop.atM - alongM),
      toStopS: Math.max(0, stop.atS - atS),
    };
  }

  private maneuverAhead(alongM: number): Pick<GuidanceStep, 'nextIndex' | 'toNextM' | 'thenIndex'> {
    const { maneuvers, plan } = this;
    const { passedM, thenM } = this.settings;
    const reached = this.reachedStops.map(i => plan.stops![i]);
    // The way on may begin with a turnaround at the very place of the stop, or right after the turn to it.
    const isDone = ({ atM, stop }: Maneuver) =>
      reached.some(({ key, atM: stopM }) => key === stop || (atM < stopM && atM <= alongM));
    const ahead = maneuvers.findIndex(
      (maneuver, i) => i > 0 && maneuver.atM > alongM - passedM && !isDone(maneuver),
    );
    const nextIndex = ahead < 0 ? maneuvers.length - 1 : ahead;
    const { atM } = maneuvers[nextIndex];
    const following = maneuvers[nextIndex + 1];
    return {
      nextIndex,
      toNextM: Math.max(0, atM - alongM),
      thenIndex: following && following.atM - atM <= thenM ? nextIndex + 1 : null,
    };
  }
}
