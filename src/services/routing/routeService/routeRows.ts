import type { LatLon } from '../../../nav/geo/frame';
import type { RouteRow } from '../../../triplog/rows';
import { ROUTE_STATUS_CODES } from '../../../triplog/ulog/codes';
import type { ShownPosition } from '../../position/shownPosition';
import type { SearchStats } from '../routePlan';
import type { GuidanceStep, RouteFailureWord } from '../routeSnapshot';
import type { RouteState } from './routeState';
import { km, minutes } from './routeTexts';

/** What it took to find a plan. */
export interface PlanWork extends SearchStats {
  /** From the question to the answer. */
  wallMs: number;
  slices: number;
  /** When the roads of the route before were preferred: whether they won, and what the fastest way saves. */
  keptRoads?: { won: boolean; savedS: number };
}

export const NO_WORK: PlanWork = { states: 0, tilesRead: 0, ms: 0, wallMs: 0, slices: 0 };

type From = (LatLon & { headingRad?: number }) | null;

/** Writes down the route as it is followed now: the whole plan, and a note when it cost work to find it. */
export function logPlan(s: RouteState, reason: RouteRow['reason'], from: From, work?: PlanWork): void {
  const { deps, snapshot, route } = s;
  if (!route) return;
  const { plan, maneuvers } = route;
  const { planId } = snapshot;
  if (work) deps.note(`route plan #${planId} (${reason}): ${planText(s, work)}`);
  const { log } = deps;
  if (!log) return;
  const timestampUs = deps.nowUs();
  log.route({
    ...routeRow(s, { timestampUs, planId, reason, status: 'done' }, from ?? plan.coordinates[0], work),
    lengthM: plan.lengthM,
    durationS: plan.durationS,
    offStartM: plan.offRoadM.start,
    offEndM: plan.offRoadM.end,
    points: plan.coordinates.length,
    maneuvers: maneuvers.length,
  });
  for (const [index, { lat, lon }] of plan.coordinates.entries()) {
    log.point({ timestampUs, planId, index, latDeg: lat, lonDeg: lon });
  }
  for (const [index, { kind, exit = 0, lat, lon, atM, turnRad }] of maneuvers.entries()) {
    log.maneuver({ timestampUs, planId, index, kind, exit, latDeg: lat, lonDeg: lon, atM, turnRad });
  }
  for (const [index, { key, point, atM, atS, side }] of plan.stops?.entries() ?? []) {
    const category = snapshot.stops.find(stop => stop.key === key)?.category ?? 'none';
    const place = { latDeg: point.lat, lonDeg: point.lon };
    log.stop?.({ timestampUs, planId, index, ...place, atM, atS, side: side ?? 'none', category });
  }
}

export function logFailure(
  s: RouteState,
  failed: { planId: number; reason: RouteRow['reason']; word: RouteFailureWord; from: From; work: PlanWork },
): void {
  const { planId, reason, word, from, work } = failed;
  const effort = work.states > 0 ? `, ${work.states} states, ${Math.round(work.ms)} ms` : '';
  s.deps.note(`route plan #${planId} (${reason}) failed: ${word}${effort}`);
  const status = ROUTE_STATUS_CODES.find(code => code === word) ?? 'cancelled';
  s.deps.log?.route(routeRow(s, { timestampUs: s.deps.nowUs(), planId, reason, status }, from, work));
}

export function logProgress({ deps, snapshot }: RouteState, step: GuidanceStep): void {
  const { state, nextIndex, alongM, offM, remainingM, remainingS, toNextM } = step;
  deps.log?.progress({
    timestampUs: deps.nowUs(),
    planId: snapshot.planId,
    state,
    nextIndex,
    alongM,
    offM: Number.isFinite(offM) ? offM : Number.NaN,
    remainingM,
    remainingS,
    toNextM,
  });
}

/** Writes down what became of following the route, each state of a plan once. */
export function noteState(s: RouteState, step: GuidanceStep, position: ShownPosition): void {
  const { state, alongM, offM } = step;
  const { planId } = s.snapshot;
  const noted = s.noted?.planId === planId ? s.noted.state : null;
  if (state === noted || state === 'leaving') return;
  s.noted = { planId, state };
  if (noted === null && state === 'on') return;
  const { accuracyM, source, mapMatch } = position;
  const off = Number.isFinite(offM) ? `${Math.round(offM)} m off` : 'nothing matched';
  const seenBy = mapMatch ? `${source}/${mapMatch}` : source;
  const detail = `at ${km(alongM)}, ${off}, ±${Math.round(accuracyM)} m, ${seenBy}`;
  const { trip } = s;
  if (state !== 'arrived' || !trip) {
    s.deps.note(`route ${state} ${detail}`);
    return;
  }
  const took = minutes((s.deps.now() - trip.startedAt) / 1000);
  s.deps.note(
    `route arrived ${detail}: ${took} (planned ${minutes(trip.planned.durationS)}), ` +
      `driven ${km(trip.drivenM)} (planned ${km(trip.planned.lengthM)})`,
  );
}

/** A route row without a plan. */
function routeRow(
  { snapshot: { destination }, roads }: RouteState,
  head: Pick<RouteRow, 'timestampUs' | 'planId' | 'reason' | 'status'>,
  from: From,
  work: PlanWork = NO_WORK,
): RouteRow {
  return {
    ...head,
    fromLatDeg: from?.lat ?? Number.NaN,
    fromLonDeg: from?.lon ?? Number.NaN,
    fromHeadingRad: from?.headingRad ?? Number.NaN,
    toLatDeg: destination.lat,
    toLonDeg: destination.lon,
    lengthM: Number.NaN,
    durationS: Number.NaN,
    offStartM: Number.NaN,
    offEndM: Number.NaN,
    states: work.states,
    tiles: work.tilesRead,
    planMs: work.ms,
    wallMs: work.wallMs,
    slices: work.slices,
    points: 0,
    maneuvers: 0,
    graphBuilt: roads?.graph.info.builtAt ?? 0,
  };
}

function planText({ route, congestion }: RouteState, work: PlanWork): string {
  const { plan, maneuvers } = route!;
  const stops = plan.stops?.length ?? 0;
  const { start, end } = plan.offRoadM;
  const { keptRoads } = work;
  const told = maneuvers.length - 2 - stops;
  return [
    `${km(plan.lengthM)}, ${minutes(plan.durationS)}, ${told} maneuvers`,
    stops > 0 && `, ${stops} stops`,
    `; ${work.states} states, ${work.tilesRead} tiles, ${Math.round(work.ms)} ms`,
    ` in ${work.slices} slices (${Math.round(work.wallMs)} ms wall)`,
    Math.max(start, end) > 30 && `; ends ${Math.round(start)} / ${Math.round(end)} m off`,
    congestion !== 1 && `; rush hour ×${congestion}`,
    work.fellBackAt !== undefined && `; weight raised after ${work.fellBackAt} states`,
    keptRoads?.won && "; kept to the route's roads",
    keptRoads?.won === false &&
      `; the fastest way, ${Math.round(keptRoads.savedS)} s faster than the route's roads`,
  ]
    .filter(Boolean)
    .join('');
}
