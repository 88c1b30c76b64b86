import type { LatLon, LocalFrame } from '../../../nav/geo/frame';
import { haversineM } from '../../../nav/geo/geodesy';
import type { PlanLeg, RoutePlan } from '../routePlan';
import { legCoordinates, legLengthM } from './planLegs';
import type { RouteGraph } from './routeGraph';
import { FALLBACK_WEIGHT, RouteSearch, type RouteSearchOptions } from './routeSearch';
import type { RouteStart } from './snapping';

/** When another route is worth showing beside the main one. */
export const DEFAULT_ALTERNATIVE_RULES = {
  max: 2,
  maxSearches: 3,
  /** Factor on the driving time of an edge, for each route so far that uses it. */
  penalty: 1.4,
  /** At most so many times the main route's time, and at most so much more. */
  maxSlower: 1.3,
  maxExtraS: 1200,
  /** Share of its length that it may have in common with each route shown. */
  maxShared: 0.6,
};
export type AlternativeRules = typeof DEFAULT_ALTERNATIVE_RULES;

/** What is read of the route to find alternatives to. */
export type MainRoute = Pick<RoutePlan, 'legs' | 'durationS'>;

export interface AlternativeStats {
  searches: number;
  /** States that the finished searches looked at. */
  states: number;
  ms: number;
}

export interface AlternativeResult {
  status: 'more' | 'done';
  /** The alternatives found so far. */
  alternatives: RoutePlan[];
  stats: AlternativeStats;
}

/**
 * Looks for clearly different routes between the same two points: each search finds the roads of the routes so far
 * slower than they are, and so is pushed off them.
 */
export class AlternativeSearch {
  private readonly rules: AlternativeRules;
  private readonly kept: RoutePlan[] = [];
  /** The edges of the main route and of each one kept. */
  private readonly keptEdges: Set<number>[];
  /** The edges of every route found, shown or not. */
  private readonly penalised: Set<number>[];
  private readonly stats: AlternativeStats = { searches: 0, states: 0, ms: 0 };
  private search: RouteSearch | null = null;
  /** A search grew large: the next ones begin as it ended. */
  private fellBack = false;
  private isDone = false;

  constructor(
    private readonly graph: RouteGraph,
    private readonly frame: LocalFrame,
    private readonly from: RouteStart,
    private readonly to: LatLon,
    private readonly main: MainRoute,
    private readonly options: RouteSearchOptions = {},
    rules: Partial<AlternativeRules> = {},
  ) {
    this.rules = { ...DEFAULT_ALTERNATIVE_RULES, ...rules };
    this.keptEdges = [edgeSet(main)];
    this.penalised = [edgeSet(main)];
  }

  /** Returns after each alternative found, and when the budget of states is spent. */
  run(budget = Number.POSITIVE_INFINITY): AlternativeResult {
    let left = budget;
    while (!this.isDone && left > 0) {
      this.search ??= this.nextSearch();
      if (!this.search) break;
      const { search } = this;
      const before = search.spent;
      const result = search.run(left);
      left -= search.spent - before;
      if (result.status === 'more') break;

      this.search = null;
      this.stats.states += search.stats.states;
      this.stats.ms += search.stats.ms;
      this.fellBack ||= search.stats.fellBackAt !== undefined;
      if (result.status === 'failed' || this.isTooSlow(result.plan)) this.isDone = true;
      else if (this.keep(result.plan)) break;
    }
    return { status: this.isDone ? 'done' : 'more', alternatives: [...this.kept], stats: { ...this.stats } };
  }

  private nextSearch(): RouteSearch | null {
    const { rules, stats, options } = this;
    this.isDone = this.kept.length >= rules.max || stats.searches >= rules.maxSearches;
    if (this.isDone) return null;
    stats.searches++;
    const weight = {
      heuristicWeight: options.fallbackWeight ?? FALLBACK_WEIGHT,
      fallbackAfterStates: Number.POSITIVE_INFINITY,
    };
    return new RouteSearch(this.graph, this.frame, this.from, this.to, {
      ...options,
      ...(this.fellBack && weight),
      avoid: this.penalties(),
    });
  }

  private penalties(): Map<number, number> {
    const factors = new Map<number, number>();
    for (const edges of this.penalised) {
      for (const edge of edges) factors.set(edge, (factors.get(edge) ?? 1) * this.rules.penalty);
    }
    return factors;
  }

  private isTooSlow({ durationS, lengthM }: RoutePlan): boolean {
    const { main, rules } = this;
    return (
      lengthM <= 0 ||
      durationS > rules.maxSlower * main.durationS ||
      durationS > main.durationS + rules.maxExtraS
    );
  }

  /** Whether the route is different enough to be shown; it is avoided from now on in any case. */
  private keep(plan: RoutePlan): boolean {
    const edges = edgeSet(plan);
    this.penalised.push(edges);
    // Where no road leads quite to the destination, a quicker way may just leave more of it to be walked.
    if (plan.legs.at(-1)?.edge !== this.main.legs.at(-1)?.edge) return false;
    const maxSharedM = this.rules.maxShared * plan.lengthM;
    if (this.keptEdges.some(known => sharedM(this.graph, plan, known) > maxSharedM)) return false;
    this.kept.push(plan);
    this.keptEdges.push(edges);
    return true;
  }
}

/** All alternatives in one call. */
export function planAlternatives(
  graph: RouteGraph,
  frame: LocalFrame,
  from: RouteStart,
  to: LatLon,
  main: MainRoute,
  options?: RouteSearchOptions,
  rules?: Partial<AlternativeRules>,
): AlternativeResult {
  const search = new AlternativeSearch(graph, frame, from, to, main, options, rules);
  let result = search.run();
  while (result.status === 'more') result = search.run();
  return result;
}

export function edgeSet({ legs }: Pick<RoutePlan, 'legs'>): Set<number> {
  return new Set(legs.map(({ edge }) => edge));
}

/** Metres of the plan on the given edges. */
export function sharedM(
  graph: Pick<RouteGraph, 'edge'>,
  { legs }: Pick<RoutePlan, 'legs'>,
  edges: ReadonlySet<number>,
): number {
  return legs.reduce(
    (sum, leg) => sum + (edges.has(leg.edge) ? legLengthM(graph.edge(leg.edge), leg) : 0),
    0,
  );
}

/** The middle of the plan's longest stretch on none of the sets: where a label tells it from the other routes. */
export function labelPoint(
  graph: Pick<RouteGraph, 'edge'>,
  plan: RoutePlan,
  sets: readonly ReadonlySet<number>[],
): LatLon {
  if (plan.legs.length === 0) return plan.coordinates[Math.floor(plan.coordinates.length / 2)];
  const own = longestRun(graph, plan.legs, leg => !sets.some(set => set.has(leg.edge)));
  const run = own.length > 0 ? own : plan.legs;
  const lengths = run.map(leg => legLengthM(graph.edge(leg.edge), leg));
  let restM = lengths.reduce((sum, length) => sum + length, 0) / 2;
  let i = 0;
  while (restM > lengths[i] && i < run.length - 1) restM -= lengths[i++];
  const share = Math.min(restM, lengths[i]) / Math.max(lengths[i], 1e-9);
  return pointOn(legCoordinates(graph.edge(run[i].edge), run[i]), share);
}

/** The longest row of legs that belong, the first of equally long ones. */
function longestRun(
  graph: Pick<RouteGraph, 'edge'>,
  legs: readonly PlanLeg[],
  belongs: (leg: PlanLeg) => boolean,
): readonly PlanLeg[] {
  let best: readonly PlanLeg[] = [];
  let bestM = 0;
  let first = 0;
  let lengthM = 0;
  legs.forEach((leg, i) => {
    if (!belongs(leg)) {
      first = i + 1;
      lengthM = 0;
      return;
    }
    lengthM += legLengthM(graph.edge(leg.edge), leg);
    if (lengthM <= bestM && best.length > 0) return;
    best = legs.slice(first, i + 1);
    bestM = lengthM;
  });
  return best;
}

/** The point at a share of a line's length. */
function pointOn(line: readonly LatLon[], share: number): LatLon {
  const steps = line.slice(1).map((point, i) => haversineM(line[i], point));
  let restM = share * steps.reduce((sum, step) => sum + step, 0);
  let i = 0;
  while (restM > steps[i] && i < steps.length - 1) restM -= steps[i++];
  const t = steps[i] > 0 ? restM / steps[i] : 0;
  const [a, b] = [line[i], line[i + 1]];
  return { lat: a.lat + t * (b.lat - a.lat), lon: a.lon + t * (b.lon - a.lon) };
}
