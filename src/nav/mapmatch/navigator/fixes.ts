import { insideUkraine } from '../../geo/border';
import { LocalFrame } from '../../geo/frame';
import { haversineM } from '../../geo/geodesy';
import { hypot } from '../../geo/portableMath';
import { alignHeading } from '../align';
import type { NavFix } from '../inputs';
import type { DrHypothesis, IntegrityContext, IntegrityVerdict } from '../integrity/judge';
import { isSatelliteFix } from '../integrity/satellite';
import { advance } from './advance';
import { SQRT_68 } from './config';
import { type LocatedFix, updateFilter } from './fixUpdate';
import type { Motion } from './history';
import { flushOdometry, matchFix } from './mapMatching';
import { askMatcher } from './matcher';
import { isHeldParked } from './parked';
import type { FixOutcome } from './records';
import { RoadFit } from './roadFit';
import { undoSlip } from './slips';
import { adoptFrame, newAnchor, placementAt, startFilter } from './starts';
import { freshSpeed, gnssLagS, heldYaw, type NavState } from './state';

/** The dead reckoning follows the car while readings come, or for a moment after a start from a stored pose. */
const FOLLOWS_READINGS_US = 10_000_000;
const FOLLOWS_POSE_US = 30_000_000;

/** Lighter clusters are noise of the map matcher. */
const MIN_CLUSTER_WEIGHT = 0.05;
const MIN_CLUSTER_SIGMA_M = 5;

const MIN_COURSE_SIGMA_RAD = (3 * Math.PI) / 180;

/** When half of so many fixes lay beside the roads, less is needed to disbelieve them. */
const OFF_ROADS_FIXES = 12;
const OFF_ROADS_SHARE = 0.5;

/** Takes a satellite, Wi-Fi or cell fix, and tells what became of it. */
export function onFix(s: NavState, reported: NavFix): FixOutcome {
  const fix = withoutBlanks(reported);
  const sat = isSatelliteFix(fix);
  if (!isUsable(s, fix, sat)) return { status: 'skipped' };
  s.lastFix = fix;
  advance(s, fix.tUs, heldYaw(s, fix.tUs));

  const frame = s.frame ?? new LocalFrame(fix);
  const [e, n] = frame.toEnu(fix);
  const lagS = gnssLagS(s);
  const atUs = fix.tUs - lagS * 1_000_000;
  let verdict: IntegrityVerdict | null = null;
  if (sat) {
    const hypotheses = hypothesesFor(s, { e, n, atUs });
    const { distrusts } = s.integrity;
    s.map.fixFit.note(s, fix, { e, n });
    const late = {
      tUs: fix.tUs,
      e,
      n,
      sigmaM: fix.hAccM / SQRT_68,
      lagS,
      courseRad: courseNow(s, fix, atUs),
    };
    const offRoads = (s.map.fixFit.share(OFF_ROADS_FIXES) ?? 1) <= OFF_ROADS_SHARE;
    const slip = s.witnesses.hear(late, { distanceM: s.stats.obdDistanceM, offRoads });
    verdict = judge(s, fix, atUs, { hypotheses, slip, ...(distrusts && streamOf(s, { e, n, atUs })) });
    if (s.integrity.distrusts !== distrusts) s.map.fixFit = new RoadFit();
    if (verdict.verdict !== 'ok') {
      const witness =
        slip?.ekf ?? (verdict.verdict === 'shape' && s.filter && s.witnesses.against(s.filter.ekf));
      if (witness) undoSlip(s, witness);
      const errorM = hypotheses ? { errorM: Math.min(...hypotheses.map(h => h.distanceM)) } : {};
      return { status: 'untrusted', ...errorM, ...words(verdict) };
    }
  } else {
    s.integrity.onCoarse(fix);
  }
  // Only now: a frame laid round a refused fix may lie in another country.
  adoptFrame(s, frame);

  if (isHeldParked(s)) {
    if (sat) s.integrity.onUsed(false);
    return { status: 'parked', ...words(verdict) };
  }
  s.lag.onFix(fix.tUs, fix, fix.hAccM, sat);
  const sigma = sat ? fix.hAccM / SQRT_68 : fix.hAccM;
  const located: LocatedFix = { fix, sat, e, n, atUs, sigma, verified: verdict?.verified === true };
  flushOdometry(s);
  const outcome = s.filter ? updateFilter(s, located) : updateAnchor(s, located);
  const { status } = outcome;
  if (sat) s.integrity.onUsed(status === 'accepted' || status === 'init');
  if (status !== 'rejected') matchFix(s, { e, n, sigmaM: sigma, coarse: !sat, lagS });
  return { ...outcome, ...words(verdict) };
}

/** Receivers write what they don't know as NaN; as a value it would spoil the filter for good. */
function withoutBlanks(fix: NavFix): NavFix {
  const { speedMps, speedAccMps, courseRad, courseAccRad } = fix;
  return {
    ...fix,
    speedMps: finite(speedMps),
    speedAccMps: finite(speedAccMps),
    courseRad: finite(courseRad),
    courseAccRad: finite(courseAccRad),
  };
}

function finite(value: number | undefined): number | undefined {
  return Number.isFinite(value) ? value : undefined;
}

function isUsable(s: NavState, fix: NavFix, sat: boolean): boolean {
  if (!(fix.hAccM > 0) || fix.hAccM > s.config.maxFixAccuracyM) return false;
  if (sat) return true; // the judge refuses those from abroad, and remembers them
  const repeated = s.lastFix && haversineM(s.lastFix, fix) < s.config.coarseRepeatShare * fix.hAccM;
  return insideUkraine(fix) && !repeated;
}

function judge(
  s: NavState,
  fix: NavFix,
  atUs: number,
  seen: Pick<IntegrityContext, 'hypotheses' | 'slip' | 'roadShare' | 'offset'>,
): IntegrityVerdict {
  const { e, n } = s.relHistory.at(atUs) ?? s.rel;
  return s.integrity.check(fix, {
    distanceM: s.stats.obdDistanceM,
    unknownSpeedS: s.stats.unknownSpeedS,
    track: s.trackBroken ? null : { e, n, epoch: s.trackEpoch },
    ...seen,
  });
}

/** The course that the fix would have by now, with the turn since then. */
function courseNow(
  { filter, config }: NavState,
  { courseRad, speedMps = 0 }: NavFix,
  atUs: number,
): number | null {
  if (courseRad === undefined || speedMps < config.courseUpdateMinSpeedMps || !filter) return null;
  return courseRad + filter.ekf.psi - filter.at(atUs).psi;
}

/** What tells a stream of distrusted fixes that is true from one that only moves like the car. */
function streamOf(
  s: NavState,
  { e, n, atUs }: { e: number; n: number; atUs: number },
): Pick<IntegrityContext, 'roadShare' | 'offset'> {
  const roadShare = s.map.fixFit.wholeShare;
  if (roadShare !== null || !s.filter) return { roadShare };
  const then = s.filter.at(atUs);
  return { offset: { e: e - then.e, n: n - then.n, sigmaM: s.filter.ekf.positionSigma } };
}

function words(verdict: IntegrityVerdict | null): Pick<FixOutcome, 'integrity' | 'integrityDetail'> {
  if (!verdict) return {};
  const { verdict: integrity, detail } = verdict;
  return detail === undefined ? { integrity } : { integrity, integrityDetail: detail };
}

/** Every place where the car may be by its own motion, as seen from the fix. */
function hypothesesFor(
  s: NavState,
  fix: { e: number; n: number; atUs: number },
): readonly DrHypothesis[] | null {
  if (!followsCar(s)) return null;
  const from = (e: number, n: number) => hypot(fix.e - e, fix.n - n);
  const hypotheses: DrHypothesis[] = [];
  if (s.filter) {
    const then = s.filter.at(fix.atUs);
    hypotheses.push({ distanceM: from(then.e, then.n), sigmaM: s.filter.ekf.positionSigma });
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

function followsCar(s: NavState): boolean {
  const nowUs = s.lastTUs ?? 0;
  if (s.lastSpeed) return nowUs - s.lastSpeed.tUs < FOLLOWS_READINGS_US;
  if (!s.filter || s.started?.method !== 'pose' || s.firstTUs === null) return false;
  return nowUs - s.firstTUs < FOLLOWS_POSE_US;
}

/** Without a heading yet: keeps the best fix as anchor, and starts the filter as soon as fixes tell the heading. */
function updateAnchor(s: NavState, located: LocatedFix): FixOutcome {
  const { fix, sat, e, n, sigma } = located;
  const { anchor } = s;
  // How far a silent car has come since, only the next fix tells.
  const unknownSince = sat && !freshSpeed(s, fix.tUs);
  if (
    !anchor ||
    anchor.blind ||
    unknownSince ||
    SQRT_68 * sigma < SQRT_68 * anchor.sigma + anchor.distanceM
  ) {
    s.anchor = newAnchor(s, fix, sigma, sat);
  }
  const then = s.relHistory.at(located.atUs) ?? s.rel;
  const course = usableCourse(s, located);
  if (course) {
    const psiSigma = Math.max(course.accRad, MIN_COURSE_SIGMA_RAD);
    const placement = placementAt(then, { e, n, psi: course.rad });
    startFilter(s, placement, { method: 'course', posSigma: sigma, psiSigma, fix });
    s.lastSatAcceptedUs = fix.tUs;
    return { status: 'init', initMethod: 'course' };
  }
  noteAlignPoint(s, located, then);
  return startFromAlignment(s, fix) ? { status: 'init', initMethod: 'alignment' } : { status: 'anchored' };
}

function usableCourse(
  { config }: NavState,
  { fix, sat }: LocatedFix,
): { rad: number; accRad: number } | null {
  const { courseRad, speedMps = 0, courseAccRad = Number.POSITIVE_INFINITY } = fix;
  const { courseInitMinSpeedMps, courseInitMaxAccRad } = config;
  if (!sat || courseRad === undefined) return null;
  if (speedMps < courseInitMinSpeedMps || courseAccRad > courseInitMaxAccRad) return null;
  return { rad: courseRad, accRad: courseAccRad };
}

/** Keeps the better one of two fixes taken close together. */
function noteAlignPoint(s: NavState, { fix, e, n, sigma }: LocatedFix, then: Pick<Motion, 'e' | 'n'>): void {
  const { alignWindowUs, alignMinSpacingM } = s.config;
  const point = { tUs: fix.tUs, relE: then.e, relN: then.n, worldE: e, worldN: n, sigma };
  const points = s.alignPoints.filter(p => fix.tUs - p.tUs <= alignWindowUs);
  const last = points.at(-1);
  const spaced = !last || hypot(then.e - last.relE, then.n - last.relN) >= alignMinSpacingM;
  if (spaced) points.push(point);
  else if (sigma < last.sigma) points[points.length - 1] = point;
  s.alignPoints = points;
}

function startFromAlignment(s: NavState, fix: NavFix): boolean {
  const points = s.alignPoints;
  const found = alignHeading(points, s.config.align);
  if (!found) return false;
  // The heading's error swings the car about the middle of the points.
  const meanE = points.reduce((sum, p) => sum + p.relE, 0) / points.length;
  const meanN = points.reduce((sum, p) => sum + p.relN, 0) / points.length;
  const leverM = hypot(s.rel.e - meanE, s.rel.n - meanN);
  const meanSigma = 1 / Math.sqrt(points.reduce((sum, p) => sum + 1 / (p.sigma * p.sigma), 0));
  const posSigma = hypot(meanSigma, leverM * found.thetaSigma);
  startFilter(s, found, { method: 'alignment', posSigma, psiSigma: found.thetaSigma, fix });
  return true;
}
