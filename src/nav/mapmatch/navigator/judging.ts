import type { LatLon } from '../../geo/frame';
import { cos, hypot, sin } from '../../geo/portableMath';
import type { DrEkf } from '../ekf';
import type { NavFix } from '../inputs';
import type { Echo } from '../integrity/echo';
import type { DrHypothesis, IntegrityVerdict, KnownPlace } from '../integrity/judge';
import type { RoadBeside } from '../integrity/leftRoad';
import type { ParticleFilter } from '../particleFilter';
import type { RoadSearch } from '../particles/queries';
import { fallBackTo, holdBy } from './carPlace';
import type { Slip } from './filterCopies';
import { startMapMatch, stopMapMatch } from './mapMatching';
import { askMatcher, isMatching } from './matcher';
import { SQRT_68 } from './navConfig';
import type { FixOutcome } from './navRecords';
import type { NavState } from './navState';
import { ownWay } from './ownWay';
import { RoadFit } from './roadFit';

/** The dead reckoning follows the car while readings come, or for a moment after a start from a stored pose. */
const FOLLOWS_READINGS_US = 10_000_000;
const FOLLOWS_POSE_US = 30_000_000;

/** Lighter clusters are noise of the map matcher. */
const MIN_CLUSTER_WEIGHT = 0.05;
const MIN_CLUSTER_SIGMA_M = 5;

/** When half of so many fixes lay beside the roads, less is needed to disbelieve them. */
const OFF_ROADS_FIXES = 12;
const OFF_ROADS_SHARE = 0.5;

/** Half a street, and the error of the map; the fix's own radius comes on top. */
const BESIDE_ROAD_M = 9;
const SAME_WAY_RAD = Math.PI / 6;
/** Without any road so near, the map has nothing to say of this place. */
const MAPPED_M = 250;

/** A road winds by so much within some hundred metres: 40°. */
const IN_LINE_COS = 0.77;

/** A fix right after a jump tells so well where the car is. */
const UNDONE_JUMP_SIGMA_M = 10;

/** Where nothing tells how far false fixes have led the dead reckoning aside, it may be so much. */
const UNNOTICED_M = 50;

/** A fix in the navigator's frame, and the time that it describes. */
interface Place {
  e: number;
  n: number;
  atUs: number;
  lagS: number;
}

interface Judgement {
  verdict: IntegrityVerdict;
  /** How far from the nearest place where the car may be. */
  where: Pick<FixOutcome, 'errorM'>;
}

/** Whether a satellite fix may be used, by all that the car knows of its own motion and of the roads. */
export function judgeFix(s: NavState, fix: NavFix, place: Place): Judgement {
  const { integrity, map } = s;
  const hypotheses = hypothesesFor(s, place);
  const ahead = aheadShare(s, place);
  // Fixes that were led ahead of the car or behind it lie on its road all the same.
  const onOwnRoad = hypotheses !== null && integrity.sawSlip && Math.abs(ahead) > IN_LINE_COS;
  let beside: RoadBeside | null | undefined;
  map.fixFit.note(s.stats.obdDistanceM + integrity.toldM, () => {
    if (!hypotheses) beside = roadBeside(s, fix, place);
    return onOwnRoad ? null : isOnRoad(s, fix, place);
  });
  const latestRoadShare = map.fixFit.share(OFF_ROADS_FIXES);
  const offRoads = (latestRoadShare ?? 1) <= OFF_ROADS_SHARE;
  notePush(s, fix);
  // The copies of the filter tell when fixes leave the car, and these were never with it.
  const slip = integrity.sawJump ? null : askCopies(s, fix, place, offRoads);
  const { distrusts, firstWay } = integrity;
  const { e, n, psi: turnedRad } = s.track.at(place.atUs);
  const verdict = integrity.check(fix, {
    distanceM: s.stats.obdDistanceM,
    unknownSpeedS: s.stats.unknownSpeedS,
    phone: {
      turnedRad,
      unknownTurnS: s.stats.imuInvalidS,
      drivenS: s.felt.totals.drivenS,
      stillForS: s.felt.stillForS(fix.tUs),
    },
    track: s.track.isBroken ? null : { e: e + s.fixLag.trackE, n: n + s.fixLag.trackN, epoch: s.track.epoch },
    speedScale: s.filter?.ekf.params().ks,
    knownSpeedScale: s.speedScale?.ks,
    hypotheses,
    guess: hypotheses ? null : byFilter(s, place),
    echo: echoOf(s, fix, place, ahead),
    slip,
    roadBeside: beside,
    latestRoadShare,
    roadShare: distrusts ? map.fixFit.latestShare : null,
    wholeRoadShare: distrusts ? map.fixFit.wholeShare : null,
  });
  // Where the car tells nothing, hopping fixes must not speak against the true ones after them.
  const isOther = !hypotheses && distrusts && integrity.beganStream;
  if (integrity.distrusts !== distrusts || isOther) map.fixFit = new RoadFit();
  // After a long way alone the dead reckoning may be off by more than it knows. The first true fixes then tell where the car
  // is, and their courses which way it faces; the one must not be reckoned from the other.
  if (distrusts && !integrity.distrusts && s.filter) {
    s.filter.ekf.separatePosition();
    // False fixes may have taught it how fast the car is.
    s.filter.ekf.doubtSpeedScale();
    s.speedScales.forget(s.stats.obdDistanceM);
  }
  const copy = beforeJump(s, verdict, place) ?? betterCopy(s, verdict, slip);
  // Fixes that were distrusted before have led nothing astray.
  const own = verdict.verdict === 'shape' && !distrusts ? ownWay(s, firstWay) : null;
  if (own) goBackTo(s, own.ekf, own.vouched);
  else if (copy) goBackTo(s, copy);
  else if (restsOnLies(s)) forgetPlace(s);
  else if (verdict.verdict === 'shape' && !distrusts && !hypotheses)
    s.filter?.ekf.inflatePosition(UNNOTICED_M);
  if (verdict.verdict !== 'ok' && !hypotheses) growAnchor(s, fix.tUs);
  if (integrity.sawCarried) reachTo(s, place);
  return { verdict, where: hypotheses ? { errorM: Math.min(...hypotheses.map(h => h.distanceM)) } : {} };
}

/** A car that was carried may be where the fixes have it, though they are not believed yet. */
function reachTo(s: NavState, place: Place): void {
  const reckoned = byFilter(s, place);
  if (!reckoned || reckoned.distanceM <= reckoned.sigmaM) return;
  s.filter!.ekf.inflatePosition(reckoned.distanceM);
  if (isMatching(s)) startMapMatch(s);
}

/** A car that tells nothing has left its anchor as fast as usual, unless the driver put it there. */
function growAnchor({ anchor, driverSaidAtM, integrity, silence }: NavState, tUs: number): void {
  const { lastTrustedFixUs } = integrity;
  if (!anchor || driverSaidAtM !== null || lastTrustedFixUs === undefined) return;
  const drivenM = (silence.usualMps * (tUs - lastTrustedFixUs)) / 1_000_000;
  anchor.distanceM = Math.max(anchor.distanceM, drivenM);
}

/** Every place where the car may be by its own motion, as seen from the fix. */
function hypothesesFor(s: NavState, fix: Place): readonly DrHypothesis[] | null {
  if (!followsCar(s)) return null;
  const from = (e: number, n: number) => hypot(fix.e - e, fix.n - n);
  const hypotheses: DrHypothesis[] = [];
  const reckoned = byFilter(s, fix);
  if (reckoned) {
    hypotheses.push(reckoned);
  } else if (s.anchor && s.frame) {
    const [e, n] = s.frame.toEnu(s.anchor.coord);
    hypotheses.push({ distanceM: from(e, n), sigmaM: s.anchor.sigma + s.anchor.distanceM });
  }
  const clusters = askMatcher(s, [], matcher => (matcher.isActive ? matcher.output().clusters : []));
  for (const { e, n, weight, spreadM } of clusters) {
    if (weight < MIN_CLUSTER_WEIGHT) continue;
    hypotheses.push({ distanceM: from(e, n), sigmaM: Math.max(spreadM, MIN_CLUSTER_SIGMA_M) });
  }
  return hypotheses.length > 0 ? hypotheses : null;
}

/** Where the filter had the car at the time of the fix. */
function byFilter({ filter }: NavState, { e, n, atUs }: Place): DrHypothesis | null {
  if (!filter) return null;
  const then = filter.at(atUs);
  return { distanceM: hypot(e - then.e, n - then.n), sigmaM: filter.ekf.positionSigma };
}

/** Notes how far the car has come, and compares a distrusted fix with its way. */
function echoOf(s: NavState, fix: NavFix, { e, n, atUs }: Place, ahead: number): Echo | null {
  const { filter, wake } = s;
  if (!filter) return null;
  wake.note(fix.tUs, filter.at(atUs));
  if (!s.integrity.distrusts || !followsCar(s)) return null;
  const { speedMps = 0, courseRad = 0 } = fix;
  const moving = { e, n, vE: speedMps * sin(courseRad), vN: speedMps * cos(courseRad) };
  return { inWake: ahead < -IN_LINE_COS, moves: wake.moves(moving) };
}

/** How far ahead of the car a fix lies, as a share of its distance: −1 right behind it, 1 right before it. */
function aheadShare({ filter }: NavState, { e, n, atUs }: Place): number {
  if (!filter) return 0;
  const then = filter.at(atUs);
  const awayM = hypot(e - then.e, n - then.n);
  if (awayM === 0) return 0;
  return ((e - then.e) * sin(then.psi) + (n - then.n) * cos(then.psi)) / awayM;
}

function followsCar(s: NavState): boolean {
  const nowUs = s.lastTUs ?? 0;
  if (s.lastSpeed) return nowUs - s.lastSpeed.tUs < FOLLOWS_READINGS_US;
  if (!s.filter || s.started?.method !== 'pose' || s.firstTUs === null) return false;
  return nowUs - s.firstTUs < FOLLOWS_POSE_US;
}

function askCopies(s: NavState, fix: NavFix, { e, n, atUs, lagS }: Place, offRoads: boolean): Slip | null {
  const { tUs, hAccM, speedMps = 0 } = fix;
  const { obdDistanceM: distanceM } = s.stats;
  const courseRad = courseNow(s, fix, atUs);
  const sigmaM = hAccM / SQRT_68;
  const { pushes } = s.unfeltPush;
  return s.copies.compare({ tUs, distanceM, e, n, sigmaM, lagS, courseRad, speedMps }, offRoads, pushes);
}

function notePush(s: NavState, { tUs, speedMps, courseRad = 0 }: NavFix): void {
  if (speedMps === undefined) return;
  const velocity = { e: speedMps * sin(courseRad), n: speedMps * cos(courseRad) };
  s.unfeltPush.note(tUs, velocity, s.feltVelocity);
}

/** The course that the fix would have by now, with the turn since then. */
export function courseNow(
  { filter, config }: NavState,
  { courseRad, speedMps = 0 }: NavFix,
  atUs: number,
): number | null {
  if (courseRad === undefined || speedMps < config.courseUpdateMinSpeedMps || !filter) return null;
  return courseRad + filter.ekf.psi - filter.at(atUs).psi;
}

/** The copy that knows better than the filter where the car is, now that the fixes were found out. */
function betterCopy(s: NavState, { verdict }: IntegrityVerdict, slip: Slip | null): DrEkf | null {
  if (verdict === 'shape' && slip) return slip.ekf;
  // A spoofer may have led the filter astray before the fixes jumped.
  return (verdict === 'shape' || verdict === 'jump') && s.filter ? s.copies.against(s.filter.ekf) : null;
}

/** The filter, back where it would be without the false fixes that it followed aside; null when it followed none. */
function beforeJump({ filter, believedJump }: NavState, verdict: IntegrityVerdict, fix: Place): DrEkf | null {
  if (!filter) return null;
  const then = filter.at(fix.atUs);
  const offset = { e: fix.e - then.e, n: fix.n - then.n };
  if (!believedJump.note(verdict, offset)) return null;
  const ekf = filter.ekf.clone();
  ekf.relocate(ekf.east + offset.e, ekf.north + offset.n, UNDONE_JUMP_SIGMA_M);
  return ekf;
}

/** Nothing but fixes that were found to lie has told where the car is. */
function restsOnLies({ integrity, filter, started, anchor }: NavState): boolean {
  if (!integrity.believesNothing) return false;
  return filter ? started?.method === 'course' || started?.method === 'alignment' : anchor?.sat === true;
}

function forgetPlace(s: NavState): void {
  fallBackTo(s, null);
  s.copies.clear();
  stopMapMatch(s);
  s.map.roads.matcher?.forgetOthers();
}

/** Judges anew from where the driver says that the car is. */
export function judgeFrom(s: NavState, place: LatLon, sigmaM: number): void {
  s.integrity.onPlaced(knownPlace(s, place, sigmaM));
  s.map.fixFit = new RoadFit();
}

/** A place that the judge may start from, known by another word than that of satellites. */
function knownPlace(s: NavState, { lat, lon }: LatLon, sigmaM: number): KnownPlace {
  const { obdDistanceM: distanceM, unknownSpeedS } = s.stats;
  return { tUs: s.lastTUs ?? 0, lat, lon, sigmaM, distanceM, unknownSpeedS };
}

/** Goes on from a copy of the filter that was made before the fixes led it astray. */
function goBackTo(s: NavState, copy: DrEkf, vouched = true): void {
  const { east, north, positionSigma } = copy;
  s.integrity.onSlipUndone(knownPlace(s, s.frame!.toCoordinate(east, north), positionSigma), vouched);
  holdBy(s, copy);
  s.copies.clear();
  s.stats.slips += 1;
  startMapMatch(s);
}

/** The road that a fix may follow, however far beside it. */
function roadBeside(s: NavState, { courseRad }: NavFix, { e, n }: Place): RoadBeside | null {
  if (courseRad === undefined) return null;
  const where = { e, n, headingRad: courseRad, radiusM: MAPPED_M, toleranceRad: SAME_WAY_RAD };
  const road = askMatcher(s, null, matcher => matcher.nearestRoad(where));
  if (!road) return null;
  const { headingRad } = road;
  return { headingRad, rightM: (e - road.e) * cos(headingRad) - (n - road.n) * sin(headingRad) };
}

/** Whether a fix lies on a road that runs its way; null where there is no map. */
function isOnRoad(s: NavState, { courseRad, hAccM }: NavFix, { e, n }: Place): boolean | null {
  const headingRad = courseRad ?? s.filter?.ekf.psi;
  if (headingRad === undefined) return null;
  const where = { e, n, headingRad, radiusM: BESIDE_ROAD_M + hAccM, toleranceRad: SAME_WAY_RAD };
  return askMatcher(
    s,
    null,
    matcher => matcher.nearestRoad(where) !== null || (isMapped(matcher, where) ? false : null),
  );
}

function isMapped(matcher: ParticleFilter, where: RoadSearch): boolean {
  return matcher.roadsAround({ ...where, radiusM: MAPPED_M }).nearestM <= MAPPED_M;
}
