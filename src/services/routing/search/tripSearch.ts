import type { LocalFrame } from '../../../nav/geo/frame';
import type { RouteFailure, RoutePlan, SearchStats } from '../routePlan';
import type { RouteGraph } from './routeGraph';
import { RouteSearch, type RouteSearchOptions } from './routeSearch';
import type { RouteStart } from './snapping';
import { joinPlans, legStart, type TripPoint } from './tripPlan';

/** So many stops are kept besides the destination; the search itself plans any number. */
export const MAX_STOPS = 5;

export type TripResult =
  | { status: 'more'; stats: SearchStats }
  | { status: 'done'; plan: RoutePlan; legs: RoutePlan[]; stats: SearchStats }
  | {
      status: 'failed';
      reason: RouteFailure;
      /** Index of the point that could not be reached. */
      leg: number;
      stats: SearchStats;
    };

/**
 * Plans a trip through its points, one route search after the other: each leg begins as the one before it ended. The
 * points are the stops in driving order and then the destination.
 */
export class TripSearch {
  private readonly plans: RoutePlan[] = [];
  private search: RouteSearch;
  /** What was spent on the legs before that of `search`. */
  private past: SearchStats = { states: 0, tilesRead: 0, ms: 0 };
  private result: TripResult | null = null;

  constructor(
    private readonly graph: RouteGraph,
    private readonly frame: LocalFrame,
    from: RouteStart,
    private readonly points: readonly TripPoint[],
    private readonly options: RouteSearchOptions = {},
  ) {
    if (points.length === 0) throw new Error('a trip needs a destination');
    this.search = new RouteSearch(graph, frame, from, points[0], options);
  }

  /** What was spent on all legs so far. */
  get stats(): SearchStats {
    const { past } = this;
    const { states, tilesRead, ms, fellBackAt } = this.search.stats;
    const firstFallback = past.fellBackAt ?? fellBackAt;
    return {
      states: past.states + states,
      tilesRead: past.tilesRead + tilesRead,
      ms: past.ms + ms,
      ...(firstFallback !== undefined && { fellBackAt: firstFallback }),
    };
  }

  run(budget = Number.POSITIVE_INFINITY): TripResult {
    if (this.result) return this.result;
    const { plans, points } = this;
    let left = budget;
    do {
      const before = this.search.spent;
      const leg = this.search.run(left);
      left -= this.search.spent - before;
      const { stats } = this;
      if (leg.status === 'more') return { status: 'more', stats };
      if (leg.status === 'failed') {
        this.result = { status: 'failed', reason: leg.reason, leg: plans.length, stats };
        return this.result;
      }
      plans.push(leg.plan);
      if (plans.length === points.length) {
        this.result = { status: 'done', plan: joinPlans(plans, points), legs: plans, stats };
        return this.result;
      }
      this.past = stats;
      const from = legStart(leg.plan);
      this.search = new RouteSearch(this.graph, this.frame, from, points[plans.length], this.options);
    } while (left > 0);
    return { status: 'more', stats: this.stats };
  }
}

/** One trip from end to end. */
export function planTrip(
  graph: RouteGraph,
  frame: LocalFrame,
  from: RouteStart,
  points: readonly TripPoint[],
  options?: RouteSearchOptions,
): Exclude<TripResult, { status: 'more' }> {
  const result = new TripSearch(graph, frame, from, points, options).run();
  if (result.status === 'more') throw new Error('unreachable: an unlimited run always finishes');
  return result;
}
