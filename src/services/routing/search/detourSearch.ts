import type { LatLon, LocalFrame } from '../../../nav/geo/frame';
import type { RoutePlan } from '../routePlan';
import type { RouteGraph } from './routeGraph';
import { RouteSearch, type RouteSearchOptions } from './routeSearch';
import type { RouteStart } from './snapping';
import { elapsedS } from './tripPlan';

/** How far before and after the place a detour leaves and rejoins the route. */
export const DETOUR_AROUND_M = 1000;
export const DETOUR_MAX_STATES = 20_000;
/** Shorter detours lie on the way. */
export const ON_THE_WAY_S = 30;

/** The driven route, as far as a detour needs it. */
export interface DetourLine {
  readonly plan: RoutePlan;
  /** The point at a distance along the plan. */
  at(alongM: number): { point: LatLon; headingRad: number };
}

export interface DetourJob {
  key: string;
  point: LatLon;
  /** Where along the plan the place lies. */
  alongM: number;
}

export interface Detour {
  key: string;
  /** Null where the place can't be reached or left. */
  detourS: number | null;
}

export interface DetourOptions extends RouteSearchOptions {
  aroundM?: number;
}

/** The three ways whose times make a detour. */
const STAGES = ['there', 'back', 'direct'] as const;

/**
 * Works out how much longer the drive gets by a visit to each of some places: the way there from the route and the way
 * back, less the direct way.
 */
export class DetourSearch {
  private readonly options: RouteSearchOptions;
  private readonly aroundM: number;
  private job = 0;
  /** Seconds of the job's finished stages. */
  private times: number[] = [];
  private search: RouteSearch | null = null;

  constructor(
    private readonly graph: RouteGraph,
    private readonly frame: LocalFrame,
    private readonly line: DetourLine,
    /** Where the car is along the plan. */
    private readonly fromM: number,
    private readonly jobs: readonly DetourJob[],
    { aroundM = DETOUR_AROUND_M, ...options }: DetourOptions = {},
  ) {
    this.aroundM = aroundM;
    this.options = { maxStates: DETOUR_MAX_STATES, ...options };
  }

  /** Gives each result once, when it is found. */
  run(budget = Number.POSITIVE_INFINITY): { done: boolean; results: Detour[] } {
    const results: Detour[] = [];
    let left = budget;
    while (this.job < this.jobs.length && left > 0) {
      this.search ??= this.nextSearch();
      const before = this.search.spent;
      const result = this.search.run(left);
      left -= this.search.spent - before;
      if (result.status === 'more') break;
      this.search = null;
      const isDirect = STAGES[this.times.length] === 'direct';
      if (result.status === 'done') this.times.push(result.plan.durationS);
      else if (isDirect) this.times.push(this.plannedS());
      else results.push(this.finish(null));
      if (this.times.length === STAGES.length) {
        const [there, back, direct] = this.times;
        results.push(this.finish(Math.max(0, there + back - direct)));
      }
    }
    return { done: this.job >= this.jobs.length, results };
  }

  private finish(detourS: number | null): Detour {
    const { key } = this.jobs[this.job++];
    this.times = [];
    return { key, detourS };
  }

  private nextSearch(): RouteSearch {
    const { graph, frame, line, options } = this;
    const { point } = this.jobs[this.job];
    const { leaveM, rejoinM } = this.ends();
    const leave = line.at(leaveM);
    const driving: RouteStart = { ...leave.point, headingRad: leave.headingRad, speedMps: 10, accuracyM: 5 };
    const rejoin = line.at(rejoinM).point;
    switch (STAGES[this.times.length]) {
      case 'there':
        return new RouteSearch(graph, frame, driving, point, options);
      case 'back':
        return new RouteSearch(graph, frame, { ...point, speedMps: 0 }, rejoin, options);
      case 'direct':
        return new RouteSearch(graph, frame, driving, rejoin, options);
    }
  }

  /** The direct time by the plan itself, for when no search finds it. */
  private plannedS(): number {
    const { leaveM, rejoinM } = this.ends();
    return elapsedS(this.line.plan, rejoinM) - elapsedS(this.line.plan, leaveM);
  }

  private ends(): { leaveM: number; rejoinM: number } {
    const { plan } = this.line;
    const { alongM } = this.jobs[this.job];
    // A stop comes before whatever lies behind it.
    const end = plan.stops?.find(({ atM }) => atM > alongM)?.atM ?? plan.lengthM;
    return {
      leaveM: Math.max(this.fromM, alongM - this.aroundM),
      rejoinM: Math.min(end, alongM + this.aroundM),
    };
  }
}

/** A detour in the minutes that the driver reads. */
export function detourMinutes(detourS: number): number {
  return detourS < ON_THE_WAY_S ? 0 : Math.max(1, Math.round(detourS / 60));
}
