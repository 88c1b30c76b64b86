import { LocalFrame } from '../../geo/frame';
import { hypot } from '../../geo/portableMath';
import type { NavFix } from '../inputs';
import { isSatelliteFix } from '../integrity/satellite';
import { Anchor } from './anchor';
import { adoptFrame, fallBackTo, holdBy, startsOffRoad } from './carPlace';
import { clearDoubt } from './doubt';
import { judgeFrom } from './judging';
import {
  isPlacedOffRoads,
  mapMatchAgrees,
  startMapMatch,
  startMapMatchAtAnchor,
  stopMapMatch,
} from './mapMatching';
import { mapPose } from './mapStart';
import { askMatcher } from './matcher';
import type { DriverPosition, InitMethod, NavPose } from './navRecords';
import type { NavState } from './navState';
import { filterAt, type Placement, placementAt } from './placement';

/**
 * Starts the filter where the relative track has come to, once it lies on the map. In a car that says nothing of its
 * speed, the fix behind the start does.
 */
export function startFilter(
  s: NavState,
  placement: Placement,
  start: {
    method: InitMethod;
    posSigma: number;
    psiSigma: number;
    speedMps?: number;
    offRoad?: true;
  },
): void {
  const { method, posSigma, psiSigma, speedMps, offRoad } = start;
  const ekf = filterAt(s, placement, { posSigma, psiSigma, speedMps });
  holdBy(s, ekf);
  clearDoubt(s);
  s.started = { method, tUs: s.lastTUs ?? 0 };
  s.startedAtM = s.stats.obdDistanceM;
  if (offRoad || (method === 'user' && isPlacedOffRoads(s))) startsOffRoad(s);
  if (method !== 'map' && !mapMatchAgrees(s)) startMapMatch(s);
}

/** Starts from a pose stored on a drive or at its end; false when a filter runs or satellites say otherwise. */
export function startFromPose(s: NavState, pose: NavPose): boolean {
  if (s.filter) return false;
  const frame = s.frame ?? new LocalFrame(pose);
  const [e, n] = frame.toEnu(pose);
  const known = s.anchor?.from === 'network' ? null : s.anchor;
  if (known && isBeyond(s, known, frame, { e, n, sigma: pose.posSigmaM })) return false;

  adoptFrame(s, frame);
  const { posSigmaM: posSigma, headingSigmaRad: psiSigma, speedMps, offRoad } = pose;
  const placement = placementAt(s.track, { e, n, psi: pose.headingRad });
  startFilter(s, placement, { method: 'pose', posSigma, psiSigma, speedMps, offRoad });
  s.storedPose.started(s.stats.obdDistanceM, speedMps);
  return true;
}

function isBeyond(
  s: NavState,
  anchor: Anchor,
  frame: LocalFrame,
  place: { e: number; n: number; sigma: number },
): boolean {
  const [e, n] = frame.toEnu(anchor.coord);
  const sigma = hypot(anchor.sigma + anchor.distanceM, place.sigma);
  return hypot(place.e - e, place.n - n) > Math.sqrt(s.config.gate) * sigma;
}

/** The driver says where the car is. Without a heading the navigator is anchored there. */
export function setPosition(s: NavState, position: DriverPosition): void {
  const { posSigmaM: posSigma, headingRad: psi, headingSigmaRad: psiSigma } = position;
  s.driverSaidAtM = s.stats.obdDistanceM;
  fallBackTo(s, new Anchor({ coord: position, sigma: posSigma, from: 'driver' }, s.lastTUs));
  s.copies.clear();
  judgeFrom(s, position, posSigma);
  s.map.lostHeading.found();
  s.parked.disproved();
  stopMapMatch(s);
  s.map.roads.matcher?.forgetOthers();
  adoptFrame(s, s.frame ?? new LocalFrame(position));
  if (psi === undefined || psiSigma === undefined) {
    startMapMatchAtAnchor(s);
  } else {
    const [e, n] = s.frame!.toEnu(position);
    startFilter(s, placementAt(s.track, { e, n, psi }), { method: 'user', posSigma, psiSigma });
  }
}

/** The driver says whether the car is where the stored pose has it; false when nobody asked. */
export function answerPose(s: NavState, here: boolean): boolean {
  const { storedPose } = s;
  if (!storedPose.isUnconfirmed) return false;
  if (!here) {
    if (!storedPose.doubtedBy) return false;
    s.parked.disproved();
    resetTo(s, storedPose.doubtedBy.fix, storedPose.doubtedBy.sigma);
    return true;
  }
  storedPose.settle();
  s.driverSaidAtM = s.stats.obdDistanceM;
  return true;
}

/** Gives the filter up and begins again from a fix. */
export function resetTo(s: NavState, fix: NavFix, sigma: number): void {
  const from = isSatelliteFix(fix) ? 'satellites' : 'network';
  fallBackTo(s, new Anchor({ coord: fix, sigma, from }, s.lastTUs));
  clearDoubt(s);
  s.stats.resets += 1;
  stopMapMatch(s);
  s.map.roads.matcher?.forgetOthers();
  startMapMatchAtAnchor(s);
}

/** The roads alone have shown where the car is and which way it drives. */
export function startFromMap(s: NavState): void {
  const { matcher } = s.map.roads;
  const pose = askMatcher(s, null, mapPose);
  if (!matcher || !pose || !s.frame) return;
  const { mapStartMinPosSigmaM, mapStartMinHeadingSigmaRad, mapStartCurvatureRadPerM } = matcher.config;
  const { e, n, headingRad, spreadM, headingSpreadRad } = pose;
  startFilter(s, placementAt(s.track, { e, n, psi: headingRad }), {
    method: 'map',
    posSigma: Math.max(spreadM, mapStartMinPosSigmaM),
    // Along a spread-out cloud the road may bend.
    psiSigma: hypot(
      Math.max(headingSpreadRad, mapStartMinHeadingSigmaRad),
      spreadM * mapStartCurvatureRadPerM,
    ),
  });
}
