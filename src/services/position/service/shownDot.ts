import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import type { NavigatorView } from '../../../nav/mapmatch/host/navigatorHost';
import type { TrustState } from '../../../nav/mapmatch/integrity/judge';
import type { NavigatorEstimate, NavMode } from '../../../nav/mapmatch/navigator/navRecords';
import type { MapMatchCluster } from '../../../nav/mapmatch/particleFilter';
import { mapFixToPosition } from '../../../triplog/satelliteFix';
import { USER_HEADING_SIGMA_RAD, USER_POSITION_SIGMA_M } from '../manualHold';
import type { TakenFix } from '../navigatorInputs';
import { ahead } from '../puck/localMetres';
import { type Puck, puckAccuracyM, puckHypothesis } from '../puck/puckHypothesis';
import { steadyDot } from '../puck/steadyDot';
import type { PlainDot, ShownPosition } from '../shownPosition';
import { feltDrivenM, GOES_ON_S, type LastNews, leftBehindM, UNDER_WAY_MPS } from './lastNews';
import { phoneEstimate, phoneStandsIn } from './phoneDrive';
import { publishDot, republish, republishIfDue, withdrawDot } from './publishedDot';
import { carAnswers, isInUse, isPhoneInCar, type PositionState, reorderUs, tellsSpeed } from './state';
import { keepPoseForCar, updateParkedCar } from './storedPoses';

/** So long after an accepted satellite fix the dot counts as fused with it. */
const FUSED_WINDOW_US = 3_000_000;
const LONGEST_LEAD_S = 1;
const ALTERNATIVE_MIN_WEIGHT = 0.05;
/** A phone that lies still for so long tells that the car stands. */
export const STANDS_AFTER_S = 3;
/** A smaller change of the accuracy is not worth a word to everybody. */
const LEAST_CHANGE_M = 1;

/** What all dots of one publication have in common. */
interface Moment {
  nowUs: number;
  trust: ShownPosition['trust'];
  timestamp: number;
  lastTrustedFixAt?: number;
}

/** Works out where the dot is and tells everybody. */
export function publish(s: PositionState): void {
  s.deps.longTasks.label('publish', () => {
    const { satellites } = s.shown;
    showDot(s);
    if ((s.shown.position?.waitingForCar ?? false) !== s.shown.waitingForCar) republish(s);
    const isOtherCar = updateParkedCar(s, s.phone.on);
    if (isOtherCar || satellites !== s.shown.satellites) s.changes.emit();
    republishIfDue(s);
  });
}

/** The next drive begins on other roads, even while the dot still stands where the last one ended. */
export function forgetRoads({ shown }: PositionState): void {
  shown.roads = null;
}

/** While the car screen shows a test drive, its dot stands before the real one. */
export function showTestDrive(
  s: PositionState,
  pose: (LatLon & { headingRad: number; speedMps: number }) | null,
): void {
  if (!pose && !s.shown.testDrive) return;
  const { lat, lon, headingRad, speedMps } = pose ?? {};
  s.shown.testDrive = pose && {
    lat: lat!,
    lon: lon!,
    headingRad,
    speedMps,
    accuracyM: 3,
    source: 'fused',
    trust: 'TRUSTED',
    timestamp: s.deps.nowMs(),
    testDrive: true,
  };
  s.changes.emit();
}

export function setMode(s: PositionState, mode: NavMode): void {
  const { deps, run, host } = s;
  const before = run.drawn.mode;
  if (mode === before) return;
  run.drawn.mode = mode;
  if (mode === 'anchored') {
    const isReset = before === 'dr';
    deps.note(isReset ? 'nav reset: fixes disagree with dead reckoning' : 'nav mode anchored');
    if (isReset && !isPhoneInCar(s)) keepPoseForCar(s, "the fixes are the phone's");
  } else if (mode === 'dr' && host.nav?.initialization?.method === 'map') {
    deps.note('nav mode dr (map)');
  }
}

function showDot(s: PositionState): void {
  const { deps, host, shown, hold } = s;
  const { nav } = host;
  const nowUs = deps.nowUs();
  const timestamp = deps.nowMs();
  shown.plainFix = s.plainFix;
  shown.estimate = nav?.estimate() ?? null;
  const trustedUs = nav?.lastTrustedFixUs;
  const moment: Moment = {
    nowUs,
    trust: nav?.trustAt(nowUs - reorderUs(s)) ?? 'NO_FIX',
    timestamp,
    lastTrustedFixAt: trustedUs === undefined ? undefined : timestamp - (nowUs - trustedUs) / 1000,
  };
  setMode(s, nav?.mode ?? 'none');
  // Satellites that have just come back are trusted a few seconds later.
  const isBack = moment.trust === 'NO_FIX' && nowUs - lastSeenUs(s) < GOES_ON_S * 1e6;
  shown.satellites = isBack ? 'REACQUIRING' : moment.trust;
  shown.waitingForCar = shown.estimate ? !carAnswers(s) : s.run.pose.isAwaited;

  const { estimate } = shown;
  const carSpeaks = estimate !== null && carAnswers(s);
  if (hold.current && !carSpeaks) {
    showPlacing(s, moment);
  } else if (!showPhone(s, moment)) {
    // To the navigator a car that stood when it fell silent still stands.
    const isFollowed = tellsSpeed(s) || (s.arrived.isDriving && isFused(s, moment));
    if (nav && carSpeaks && isFollowed) showNavigator(s, nav, estimate, moment);
    else showLastNews(s, moment);
  }
}

/** When the satellites last told where the phone is, if nothing else has told it since. */
function lastSeenUs({ plainFix }: PositionState): number {
  return plainFix?.isSatellite ? plainFix.record.timestampUs : Number.NEGATIVE_INFINITY;
}

/** Satellites have just borne out where the car is. */
function isFused({ run }: PositionState, { trust, nowUs }: Pick<Moment, 'trust' | 'nowUs'>): boolean {
  return trust === 'TRUSTED' && nowUs - run.acceptedSatelliteUs < FUSED_WINDOW_US;
}

function showPlacing(s: PositionState, { trust, nowUs, timestamp, lastTrustedFixAt }: Moment): void {
  const { lat, lon, headingRad, confirmedAt, drivenM = 0 } = s.hold.current!;
  const { position } = s.shown;
  const rawGnss = s.arrived.fix?.raw;
  const motion = s.motion.until(nowUs);
  const isHeld = position?.source === 'manual' && position.manual?.confirmedAt === confirmedAt;
  if (!isHeld || !s.shown.news) {
    s.shown.news = { tUs: nowUs, accuracyM: USER_POSITION_SIGMA_M + drivenM, speedMps: 0, motion };
  }
  const accuracyM = s.shown.news.accuracyM + feltDrivenM(s.shown.news.motion, motion);
  s.hold.drove(accuracyM - USER_POSITION_SIGMA_M);
  const isSame =
    isHeld &&
    position.trust === trust &&
    position.rawGnss?.timestamp === rawGnss?.timestamp &&
    position.manual?.asking === s.hold.asking() &&
    Math.abs(position.accuracyM - accuracyM) < LEAST_CHANGE_M;
  if (isSame) return;
  publishDot(s, {
    lat,
    lon,
    headingRad,
    headingSigmaRad: USER_HEADING_SIGMA_RAD,
    accuracyM,
    source: 'manual',
    trust,
    timestamp,
    lastTrustedFixAt,
    rawGnss,
  });
}

/** False when the phone does not speak for the car, or has nothing to say. */
function showPhone(s: PositionState, moment: Moment): boolean {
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

function showNavigator(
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
  const { lat, lon } = led(steadied ?? estimate, headingRad, leadM);
  // The car is here, or there.
  const accuracyM = Math.max(puckAccuracyM(estimate, puck), pose.question?.distanceM ?? 0);
  s.shown.news = { tUs: nowUs, accuracyM, speedMps, motion: s.motion.until(nowUs) };
  const dot: PlainDot = {
    lat,
    lon,
    headingRad,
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

/** Nothing speaks for the car: the last that was known of it holds, and says less with each second. */
function showLastNews(s: PositionState, moment: Moment): void {
  const { shown, plainFix, farFix, host } = s;
  const { dot, estimate } = shown;
  const { nowUs } = moment;
  const seenUs = lastSeenUs(s);
  // In a garage the last fix is the one from the road outside.
  const isReckoned = (dot?.source === 'dr' || dot?.source === 'fused') && seenUs <= shown.reckonedUs;
  // The satellites have led the silent car until now.
  const isLeftAlone = isInUse(s) && nowUs - seenUs > GOES_ON_S * 1e6;
  const drives = estimate?.mode === 'dr' && estimate.speedMps >= UNDER_WAY_MPS;
  if (host.nav && drives && (isReckoned || isLeftAlone)) {
    showNavigator(s, host.nav, estimate, moment);
  } else if (isReckoned) {
    showAged(s, dot, moment);
  } else if (plainFix) {
    showPlainFix(s, plainFix, moment);
  } else if (farFix) {
    const { taken, awayM } = farFix;
    showPlainFix(s, taken, moment, awayM);
  } else if (host.nav && estimate && !dot && wasDriving(s)) {
    showNavigator(s, host.nav, estimate, moment);
  } else if (dot?.source === 'manual' || dot?.source === 'gnss') {
    withdrawDot(s);
  } else if (dot && (dot.trust !== moment.trust || shown.position?.manual)) {
    publishDot(s, { ...dot, trust: moment.trust });
  }
}

/** The app was gone for a moment of the drive. The phone is still in the car, even before that is heard again. */
function wasDriving({ run: { pose } }: PositionState): boolean {
  return pose.status === 'unverified' && !pose.wasParked;
}

/** `awayM`: how far from there the car may be just as well. */
function showPlainFix(s: PositionState, fix: TakenFix, moment: Moment, awayM = 0): void {
  const { shown, arrived } = s;
  const { trust, nowUs, lastTrustedFixAt } = moment;
  const plain = mapFixToPosition(fix.record, trust, lastTrustedFixAt);
  const { speedMps = 0, headingRad } = plain;
  const accuracyM = Math.max(plain.accuracyM, awayM);
  const tUs = fix.record.timestampUs;
  const leadS = isDoubtful(trust) ? 0 : Math.min(GOES_ON_S, Math.max(0, (nowUs - tUs) / 1e6));
  const dot: PlainDot = { ...plain, ...led(plain, headingRad, speedMps * leadS) };
  if (shown.news?.tUs !== tUs) {
    shown.news = { tUs, accuracyM, speedMps: plain.speedMps, motion: s.motion.until(nowUs) };
  }
  if (isDoubtful(trust)) dot.rawGnss = arrived.fix?.raw;
  if (fix.isSatellite) dot.satelliteFix = arrived.satelliteFix?.raw;
  showAged(s, dot, moment);
}

function showAged(s: PositionState, dot: PlainDot, { trust, nowUs }: Moment): void {
  const { position, news } = s.shown;
  const behindM = news ? behindNewsM(s, news, { trust, nowUs }) : 0;
  const accuracyM = (news?.accuracyM ?? dot.accuracyM) + behindM;
  // Where no speed was ever known, none is lost.
  const standsAgain = news?.speedMps !== undefined && s.motion.stillForS(nowUs) >= STANDS_AFTER_S;
  const goesOn = behindM === 0 || (!isDoubtful(trust) && nowUs - news!.tUs < GOES_ON_S * 1e6);
  const speedMps = goesOn ? dot.speedMps : standsAgain ? 0 : undefined;
  const isSame =
    position?.source === dot.source &&
    position.timestamp === dot.timestamp &&
    position.lat === dot.lat &&
    position.lon === dot.lon &&
    position.trust === trust &&
    position.speedMps === speedMps &&
    position.manual?.confirmedAt === s.hold.current?.confirmedAt &&
    Math.abs(position.accuracyM - accuracyM) < LEAST_CHANGE_M;
  if (!isSame) publishDot(s, { ...dot, trust, accuracyM, speedMps });
}

/** A car without ignition isn't driven off while the phone sleeps, unlike one that waits at a red light. */
function behindNewsM(
  { arrived, motion }: PositionState,
  news: LastNews,
  { trust, nowUs }: Pick<Moment, 'trust' | 'nowUs'>,
): number {
  if (arrived.engine === 'ignition-off') return feltDrivenM(news.motion, motion.until(nowUs));
  return leftBehindM(news, motion, nowUs, isDoubtful(trust));
}

const isDoubtful = (trust: TrustState) => trust === 'UNTRUSTED' || trust === 'REACQUIRING';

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

function led({ lat, lon }: LatLon, headingRad: number | undefined, leadM: number): LatLon {
  if (headingRad === undefined || !(leadM > 0)) return { lat, lon };
  return new LocalFrame({ lat, lon }).toCoordinate(...ahead(headingRad, leadM));
}
