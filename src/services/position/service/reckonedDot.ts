import { angleBetween, rad } from '../../../nav/geo/angle';
import { haversineM } from '../../../nav/geo/geodesy';
import type { NavigatorView } from '../../../nav/mapmatch/host/navigatorHost';
import type { NavigatorEstimate } from '../../../nav/mapmatch/navigator/navRecords';
import type { MapMatchCluster } from '../../../nav/mapmatch/particles/output';
import { type Puck, puckAccuracyM, puckHypothesis } from '../puck/puckHypothesis';
import { steadyDot } from '../puck/steadyDot';
import type { PlainDot } from '../shownPosition';
import { isFused, led, type Moment } from './moment';
import { phoneEstimate, phoneStandsIn } from './phoneDrive';
import { publishDot } from './publishedDot';
import { isAtRest, type PositionState, tellsSpeed } from './state';

type Place = Pick<PlainDot, 'lat' | 'lon' | 'headingRad'>;

const LONGEST_LEAD_S = 1;
const ALTERNATIVE_MIN_WEIGHT = 0.05;
/**
 * At a red light each fix pulls the estimate by some centimetres, and all that shows the dot would follow: the map with a
 * dozen pictures. On the whole the resting dot is not twenty centimetres farther from the car than one that creeps along.
 */
const CREEPS_M = 3;
const CREEPS_RAD = rad(1);

/** The dot where the navigator carries it on: on its road, and led ahead to where the car is by now. */
export function showNavigator(
  s: PositionState,
  nav: NavigatorView,
  estimate: NavigatorEstimate,
  moment: Moment,
): void {
  const { nowUs, trust, timestamp, lastTrustedFixAt } = moment;
  const { run, notes, arrived, route } = s;
  const { drawn, pose } = run;
  const { mapMatch, speedMps, tUs } = estimate;
  const dr = estimate.mode === 'dr' ? estimate : null;
  notes.mapMatch(mapMatch);
  notes.doubt(dr?.doubtM);

  const fused = dr !== null && isFused(s, { trust, nowUs: tUs });
  // Without its speed the car may have left the road that the map matcher follows.
  const isBlind = !fused && !tellsSpeed(s);
  const allowed = dr !== null && !fused;
  const puck = isBlind ? null : puckHypothesis(estimate, { allowed, route, last: drawn.puck });
  drawn.puck = puck && { lat: puck.lat, lon: puck.lon, headingRad: puck.headingRad, tUs };
  const steadied = puck && steadyDot(puck, drawn.dot, { speedMps, tUs });
  drawn.dot = puck && steadied && { ...steadied, headingRad: puck.headingRad, tUs };

  s.shown.reckonedUs = tUs;

  const isReckoned = dr !== null || puck !== null;
  const seen = trust === 'TRUSTED' ? arrived.fix?.nav : null;
  const headingRad = puck?.headingRad ?? dr?.headingRad ?? seen?.courseRad;
  const behindUs = nowUs - tUs;
  const leadM = isReckoned ? (speedMps ?? 0) * Math.min(LONGEST_LEAD_S, Math.max(0, behindUs / 1e6)) : 0;
  const place = atRest(s, { ...led(steadied ?? estimate, headingRad, leadM), headingRad });
  const accuracyM = Math.max(puckAccuracyM(estimate, puck), pose.apartM);
  s.shown.news = { tUs: nowUs, accuracyM, speedMps, motion: s.motion.until(nowUs) };
  const dot: PlainDot = {
    ...place,
    headingSigmaRad: dr?.headingSigmaRad,
    speedMps: isBlind ? undefined : (speedMps ?? seen?.speedMps),
    accuracyM,
    mapMatch: mapMatch?.state,
    parkedOffRoad: dr?.parkedOffRoad,
    restsOnParkedPose: pose.wasParked && nav.restsOnStoredPose ? true : undefined,
    sinceDriverM: dr?.sinceDriverM,
    alternatives: alternativesTo(puck, estimate, leadM),
    source: fused ? 'fused' : isReckoned ? 'dr' : 'gnss',
    trust,
    timestamp,
    lastTrustedFixAt,
    distanceSinceTrustedM: nav.distanceSinceTrustedM,
    rawGnss: arrived.fix?.raw,
    satelliteFix: arrived.satelliteFix?.raw,
  };
  const roads = mapMatch && run.graph && { key: run.graph.key, weights: mapMatch.roads };
  publishDot(s, dot, { behindUs, roads: roads ?? undefined });
}

/** Where the dot is already, while the car waits there. */
function atRest(s: PositionState, place: Place): Place {
  const { dot } = s.shown;
  if (!dot || !isAtRest(s) || haversineM(dot, place) > CREEPS_M) return place;
  const { lat, lon, headingRad } = dot;
  const turned = angleBetween(headingRad ?? Number.NaN, place.headingRad ?? Number.NaN);
  return { lat, lon, headingRad: turned <= CREEPS_RAD ? headingRad : place.headingRad };
}

/** The dot where the phone alone carries it on. False when the phone does not speak for the car, or has nothing to say. */
export function showPhone(s: PositionState, moment: Moment): boolean {
  const estimate = phoneStandsIn(s) && phoneEstimate(s);
  if (!estimate || isFused(s, moment)) return false;
  const { trust, timestamp, lastTrustedFixAt } = moment;
  const { drawn } = s.run;
  const { headingRad, speedMps, accuracyM, alternatives, drivenM, tUs } = estimate;
  const { lat, lon } = steadyDot(estimate, drawn.dot, estimate);
  drawn.dot = { lat, lon, headingRad, tUs };
  s.shown.reckonedUs = tUs;
  publishDot(s, {
    lat,
    lon,
    headingRad,
    speedMps,
    accuracyM,
    phoneOnly: true,
    source: 'dr',
    trust,
    timestamp,
    lastTrustedFixAt,
    distanceSinceTrustedM: drivenM,
    rawGnss: s.arrived.fix?.raw,
    alternatives: alternatives.length > 0 ? alternatives : undefined,
  });
  return true;
}

function alternativesTo(puck: Puck | null, { mapMatch }: NavigatorEstimate, leadM: number) {
  if (!puck || mapMatch?.state !== 'multimodal') return undefined;
  const others = mapMatch.clusters
    .filter(cluster => cluster !== puck.cluster && cluster.weight >= ALTERNATIVE_MIN_WEIGHT)
    .map((cluster: MapMatchCluster) => ({
      ...led(cluster, cluster.headingRad, leadM),
      weight: cluster.weight,
    }));
  return others.length > 0 ? others : undefined;
}
