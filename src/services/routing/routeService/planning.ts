import type { LatLon } from '../../../nav/geo/frame';
import { speaksFromM } from '../../position/dotReach';
import type { ShownPosition } from '../../position/shownPosition';
import { RouteGuidance } from '../routeGuidance';
import type { SearchStats } from '../routePlan';
import type { PlanReason, RouteFailureWord } from '../routeSnapshot';
import { edgeSet } from '../search/alternativeSearch';
import { congestionAt } from '../search/routeCosts';
import { MAX_STOPS, type TripPoint, type TripResult, TripSearch, tripManeuvers } from '../search/tripSearch';
import { dropAlternatives, searchAlternatives } from './alternatives';
import { startFrom } from './carPosition';
import { refreshAlong } from './placesAhead';
import { countPlan } from './replanPace';
import { logFailure, logPlan, NO_WORK, type PlanWork } from './routeRows';
import { keepFrameNear, openRoads, restRoads } from './routerRoads';
import { drivenM, nextPlanId, type PlannedRoute, publish, type RouteState, tripPoints } from './routeState';
import { label } from './routeTexts';
import { saveRoute } from './savedRoute';
import { runSlice } from './searchSlices';

/** A search that is to keep to the roads of the route so far takes them for so much quicker. */
const KEPT_ROAD_FACTOR = 0.6;
/** A route that keeps to the roads so far is taken while it is at most this much slower than the fastest one. */
const KEPT_ROADS_S = 30;

type FoundTrip = Extract<TripResult, { status: 'done' }>;

/** What is planned, from where, and why. */
interface PlanRequest {
  id: number;
  reason: PlanReason;
  position: ShownPosition | null;
  points: TripPoint[];
}

interface PlanRun extends PlanRequest {
  position: ShownPosition;
  startedAt: number;
  slices: number;
  ownWay: boolean;
  /** The search that prefers the roads of the route so far. It comes first. */
  kept: { search: TripSearch; result: TripResult | null } | null;
  fastest: TripSearch;
  cancel(): void;
}

/** Plans the trip from where the car is. The plan so far stays until the new one is there. */
export function plan(s: RouteState, reason: Exclude<PlanReason, 'alternative'>): void {
  const position = s.deps.position.getSnapshot();
  const roads = position && openRoads(s, position);
  s.isGuess = position !== null && speaksFromM(position) > 0;
  const request = { id: nextPlanId(s), reason, position, points: tripPoints(s.snapshot) };
  const refusal = refusalOf(request, roads);
  if (!position || !roads || refusal) {
    s.pace.refusedAt = s.deps.now();
    fail(s, request, refusal!);
    return;
  }

  cancelPlan(s);
  dropAlternatives(s);
  keepFrameNear(s, position);
  const { graph, frame } = roads;
  const start = startFrom(position);
  const startedAt = s.deps.now();
  s.congestion = congestionAt(new Date(startedAt));
  const costs = { congestion: s.congestion };
  const keptRoads = reason === 'stops' || reason === 'stop-back' ? s.keptRoads : null;
  const avoid = keptRoads && new Map(Array.from(keptRoads.roads, edge => [edge, KEPT_ROAD_FACTOR]));
  const run: PlanRun = {
    ...request,
    position,
    startedAt,
    slices: 0,
    ownWay: countPlan(s, reason, startedAt),
    kept: avoid && {
      search: new TripSearch(graph, frame, start, request.points, { costs, avoid }),
      result: null,
    },
    fastest: new TripSearch(graph, frame, start, request.points, { costs }),
    cancel: s.deps.defer(() => runPlan(s, run), 0),
  };
  s.planning = run;
  if (reason !== 'new') publish(s, { replanning: true });
}

/** Why there is no use in searching at all. */
function refusalOf({ position, points }: PlanRequest, roads: RouteState['roads']): Failed | null {
  if (!position) return { word: 'no-position' };
  if (!roads) return { word: 'no-road-graph' };
  const isOutside = (place: LatLon) => roads.graph.tileAt(place) < 0;
  const at = points.find(isOutside);
  if (at || isOutside(position)) return { word: 'outside-region', at };
  return points.length > MAX_STOPS + 1 ? { word: 'too-many-stops' } : null;
}

export function cancelPlan(s: RouteState): void {
  s.planning?.cancel();
  s.planning = null;
}

function runPlan(s: RouteState, run: PlanRun): void {
  if (s.ended || s.planning !== run) return;
  run.slices++;
  let outcome: Found | Failed | null;
  try {
    outcome = searchOn(s, run);
  } catch (error) {
    // A tile that cannot be read must not end planning for the rest of the drive.
    console.warn(`route plan #${run.id}: ${(error as Error).message}`);
    outcome = { word: 'no-road-graph' };
  }
  if (!outcome) {
    run.cancel = s.deps.defer(() => runPlan(s, run), 0);
    return;
  }
  s.planning = null;
  if (!('route' in outcome)) {
    fail(s, run, outcome);
    restRoads(s);
  } else if (leadsBack(s, run)) plan(s, 'stops');
  else adopt(s, run, outcome);
}

/** The car came to one of the stops while the way there was being searched for. */
function leadsBack({ snapshot: { stops }, tracking }: RouteState, { points }: PlanRun): boolean {
  return points.some(({ key }) => tracking.handled.has(key) && !stops.some(stop => stop.key === key));
}

interface Found {
  route: PlannedRoute;
  /** The roads of the route before stay the ones to keep. */
  keepsRoads: boolean;
  work: PlanWork;
}

interface Failed {
  word: RouteFailureWord;
  /** The point that could not be reached. */
  at?: TripPoint;
  work?: PlanWork;
}

/** Does a slice of the work. Null while there is more. */
function searchOn(s: RouteState, run: PlanRun): Found | Failed | null {
  const { kept, points } = run;
  if (kept && !kept.result) {
    const result = runSlice(s, states => kept.search.run(states));
    if (result.status !== 'more') kept.result = result;
    return null;
  }
  const fastest = runSlice(s, states => run.fastest.run(states));
  if (fastest.status === 'more') return null;

  const effort = { wallMs: s.deps.now() - run.startedAt, slices: run.slices };
  const keeping = kept?.result?.status === 'done' ? kept.result : null;
  const savedS = keeping && fastest.status === 'done' ? keeping.plan.durationS - fastest.plan.durationS : 0;
  const keepsRoads = keeping !== null && savedS <= (s.keptRoads?.acceptedS ?? 0) + KEPT_ROADS_S;
  const trip = keepsRoads ? keeping : fastest;
  if (trip.status === 'failed') {
    return { word: trip.reason, at: points[trip.leg], work: { ...trip.stats, ...effort } };
  }
  const work: PlanWork = { ...sum(fastest.stats, kept?.result?.stats), ...effort };
  work.fellBackAt = trip.stats.fellBackAt;
  if (kept) work.keptRoads = { won: keepsRoads, savedS };
  return { route: plannedRoute(s, run, trip), keepsRoads, work };
}

function sum(a: SearchStats, b: SearchStats = NO_WORK): SearchStats {
  return { states: a.states + b.states, tilesRead: a.tilesRead + b.tilesRead, ms: a.ms + b.ms };
}

function plannedRoute(s: RouteState, { reason, points }: PlanRun, { plan, legs }: FoundTrip): PlannedRoute {
  const maneuvers = tripManeuvers(s.roads!.graph, legs, plan);
  const wasOn = s.route?.guidance.step?.state === 'on';
  const joined = reason === 'stops' ? wasOn : reason !== 'new';
  return { plan, legs, points, maneuvers, guidance: new RouteGuidance(plan, maneuvers, {}, { joined }) };
}

function adopt(s: RouteState, run: PlanRun, { route, keepsRoads, work }: Found): void {
  const { deps, roads } = s;
  const { plan, maneuvers } = route;
  const { atStop, ownWay: wasOwnWay } = s.snapshot;
  s.route = route;
  if (!keepsRoads) s.keptRoads = { roads: edgeSet(plan), acceptedS: 0, chosen: false };
  s.trip ??= {
    startedAt: deps.now(),
    plannedS: plan.durationS,
    plannedM: plan.lengthM,
    drivenM: 0,
    last: null,
  };
  s.tracking.handled.clear();
  s.tracking.closest = null;
  s.notedState = null;
  // Whoever had arrived is on the way again.
  s.cancelArrival?.();
  s.cancelArrival = null;
  publish(s, {
    status: 'active',
    planId: run.id,
    planReason: run.reason,
    plan,
    maneuvers,
    guidance: undefined,
    replanning: false,
    ownWay: run.ownWay,
    // The new plan starts where the car is held.
    atStop: atStop && { ...atStop, atM: 0 },
    failure: undefined,
    failedStop: undefined,
    replanFailure: undefined,
    noRouteTo: undefined,
  });
  if (s.ended) return;
  logPlan(s, run.reason, run.position, work);
  if (run.ownWay && !wasOwnWay) deps.note('route not followed again: guidance shown, not spoken');
  deps.onRoute?.(plan, roads!.key);
  if (run.ownWay) restRoads(s);
  else searchAlternatives(s, startFrom(run.position));
  s.follow();
  refreshAlong(s);
}

/** What is on the screen stays there: an active route goes on by its old plan. */
function fail(s: RouteState, request: PlanRequest, { word, at, work = NO_WORK }: Failed): void {
  const { id, reason, position } = request;
  const { deps, snapshot } = s;
  logFailure(s, { planId: id, reason, word, from: position, work });
  const stop = snapshot.stops.find(({ key }) => key === at?.key);
  if (stop && work.slices > 0) deps.note(`route plan #${id} failed on the way to ${label(stop)}`);
  const replanning = snapshot.replanning && s.planning !== null;
  if (snapshot.status !== 'active') {
    publish(s, { status: 'failed', failure: word, failedStop: stop?.key, planId: id, replanning });
    return;
  }
  if (!stop || (reason !== 'stops' && reason !== 'stop-back')) {
    publish(s, { replanning, replanFailure: word });
    return;
  }
  const dropped = !snapshot.plan?.stops?.some(({ key }) => key === stop.key);
  const stops = dropped ? snapshot.stops.filter(other => other !== stop) : snapshot.stops;
  if (dropped) deps.note(`route stop dropped: ${label(stop)}, no route to it`);
  publish(s, {
    stops,
    replanning,
    replanFailure: word,
    noRouteTo: { stop, dropped, atDrivenM: drivenM(s) },
  });
  if (dropped) saveRoute(s);
}
