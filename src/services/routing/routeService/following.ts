import { haversineM } from '../../../nav/geo/geodesy';
import { speaksFromM } from '../../position/dotReach';
import type { ShownPosition } from '../../position/shownPosition';
import { type GuidanceFix, LONGEST_GAP_S } from '../routeGuidance';
import type { GuidanceStep } from '../routeSnapshot';
import {
  dropAlternatives,
  guideAlternatives,
  pruneAlternatives,
  refreshAlternatives,
  takeAlternative,
  takenAlternative,
} from './alternatives';
import { isReliable } from './carPosition';
import { plan } from './planning';
import { hasFollowed, mayReplan, watchPace } from './replanPace';
import { logProgress } from './routeRows';
import { publish, type RouteState, type TripTally } from './routeState';
import { km, minutes } from './routeTexts';
import { saveRoute } from './savedRoute';
import { isHeldAtStop, passIfBehind, trackStops } from './stopTracking';

/** An arrived route stays on the screen for this long. */
const ARRIVED_MS = 60_000;

/** Takes the car's position as it is now: moves the guidance on, and plans anew when the car has left the route. */
export function follow(s: RouteState): void {
  const position = s.deps.position.getSnapshot();
  const placedAt = position?.manual?.placedAt;
  if (placedAt !== undefined && placedAt !== s.placed.at) s.placed = { at: placedAt, pending: true };
  const { route, trip } = s;
  if (!position) return;
  if (!route || !trip) {
    beginAgain(s, position);
    return;
  }

  drive(trip, position);
  const fix = fixOf(position);
  const step = route.guidance.update(fix);
  guideAlternatives(s, fix);
  const taken = step.state === 'off' ? takenAlternative(s) : -1;
  if (taken >= 0) {
    takeAlternative(s, taken, 'taken');
    return;
  }
  pruneAlternatives(s, step);
  logProgress(s, step);
  noteState(s, step, position);
  watchPace(s, step);
  const ownWay = s.snapshot.ownWay === true && !hasFollowed(s);
  if (s.snapshot.ownWay && !ownWay) s.deps.note('route followed: guidance spoken again');
  const stopChanges = trackStops(s, step, position);
  const { others, search } = s.alternatives;
  publish(s, {
    ...stopChanges,
    guidance: step,
    ownWay,
    ...(others.length === 0 && { alternatives: undefined }),
    ...(search === null && { findingAlternatives: undefined }),
  });
  if (stopChanges.stops) saveRoute(s);
  // Whoever was told may have ended the route, or taken another.
  if (s.ended || s.route !== route) return;
  replan(s, step, position);
  if (step.state === 'arrived') arrive(s);
  refreshAlternatives(s, step, position);
}

/** No way was found from where the car was thought to be. Now that it is found there may be one. */
function beginAgain(s: RouteState, position: ShownPosition): void {
  if (!s.isGuess || s.snapshot.status !== 'failed' || speaksFromM(position) > 0) return;
  publish(s, { status: 'planning', failure: undefined, failedStop: undefined });
  if (!s.ended) plan(s, 'new');
}

function fixOf(position: ShownPosition): GuidanceFix {
  const { lat, lon, timestamp: tMs, accuracyM, headingRad, speedMps, mapMatch } = position;
  return {
    ...{ lat, lon, tMs, accuracyM, headingRad, speedMps, mapMatch },
    reliable: isReliable(position),
    speaksFromM: speaksFromM(position),
  };
}

function drive(trip: TripTally, { lat, lon, timestamp: tMs, speedMps }: ShownPosition): void {
  const { last } = trip;
  const at = { lat, lon };
  const gapS = last ? Math.max(0, (tMs - last.tMs) / 1000) : 0;
  if (last && gapS > LONGEST_GAP_S) trip.drivenM += haversineM(last.at, at);
  else if (speedMps !== undefined) trip.drivenM += speedMps * gapS;
  trip.last = { at, tMs };
}

/** Writes down what became of following the route, each state once. */
function noteState(s: RouteState, step: GuidanceStep, position: ShownPosition): void {
  const { state, alongM, offM } = step;
  const noted = s.notedState;
  if (state === noted || state === 'leaving') return;
  s.notedState = state;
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
    `route arrived ${detail}: ${took} (planned ${minutes(trip.plannedS)}), ` +
      `driven ${km(trip.drivenM)} (planned ${km(trip.plannedM)})`,
  );
}

function replan(s: RouteState, { state }: GuidanceStep, position: ShownPosition): void {
  if (s.planning) return;
  if (s.placed.pending) {
    s.placed.pending = false;
    if (state !== 'on' && state !== 'arrived') plan(s, 'placed');
  } else if (s.isGuess && state !== 'unsure') {
    s.isGuess = false;
    if (state === 'leaving' || state === 'off') plan(s, 'placed');
  } else if (state === 'off' && mayReplan(s, position) && !isHeldAtStop(s, position)) {
    passIfBehind(s, position);
    plan(s, 'off-route');
  }
}

function arrive(s: RouteState): void {
  if (s.cancelArrival) return;
  dropAlternatives(s);
  s.cancelArrival = s.deps.defer(() => {
    s.cancelArrival = null;
    // The driver is being led on, for instance to a car park.
    if (!s.planning) s.end();
  }, ARRIVED_MS);
}
