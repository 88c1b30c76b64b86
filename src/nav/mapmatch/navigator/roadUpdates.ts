import { wrapAngle } from '../../geo/angle';
import { cos, sin } from '../../geo/portableMath';
import type { OdometryChunk } from '../odometry';
import type { ParticleFilter } from '../particleFilter';
import { isHeadingLost, separateLostHeading } from './lostHeading';
import type { NavState } from './navState';

const SAME_WAY_RAD = Math.PI / 4;

/** So long after a turn, guesses strung along one road share all but the place along it. */
const STRUNG_OUT_M = 500;
/** Without a heading to hold them together the guesses never gather as closely as otherwise: this share is enough. */
const LOST_SHARE = 0.8;
/** A variance that says nothing, m². */
const UNKNOWN_VAR = 1e8;

/** A place on a road whose direction is known. */
interface RoadPose {
  e: number;
  n: number;
  headingRad: number;
  covariance: [number, number, number];
  edge: number | null;
}

/** Remembers when the car last turned: a turn tells how far along its road the car is, a straight never does. */
export function noteTurn({ map, roadPosition }: NavState, { distanceM, turnRad }: OdometryChunk): void {
  const fromM = distanceM - roadPosition.turnWindowM;
  map.turnLog.push(distanceM, turnRad, fromM);
  if (Math.abs(turnRad - map.turnLog.turnAt(fromM)) >= roadPosition.turnRad) map.lastTurnM = distanceM;
}

/** The matcher begins anew, so the last turn may tell again how far along its road the car is. */
export function restartRoadUpdates({ map }: NavState): void {
  map.alongFromTurnM = null;
}

/** Corrects the filter's heading and position by the road under the car, each after its own stretch of driving. */
export function correctFromRoads(s: NavState, matcher: ParticleFilter, chunk: OdometryChunk): void {
  if (chunk.distanceM >= s.map.nextRoadHeadingM) updateHeading(s, matcher, chunk.distanceM);
  if (chunk.distanceM >= s.map.nextRoadPositionM) updatePosition(s, matcher, chunk);
}

function updateHeading(s: NavState, matcher: ParticleFilter, distanceM: number): void {
  const [heaviest] = matcher.output().clusters;
  if (!heaviest || heaviest.edge === null || !matcher.isStraight || !oneWayAlong(s, matcher, distanceM))
    return;
  const { intervalM, sigmaRad, minShare, ...straightness } = s.roadHeading;
  const { e, n } = heaviest;
  const road = matcher.roadHeading({ e, n, radiusM: matcher.config.clusterRadiusM, ...straightness });
  if (!road || road.share < (hasLostHeading(s) ? LOST_SHARE : minShare)) return;

  s.map.nextRoadHeadingM = distanceM + intervalM;
  const { ekf } = s.filter!;
  separateLostHeading(ekf);
  const sigma = Math.sqrt(sigmaRad * sigmaRad + road.spreadRad * road.spreadRad);
  const { accepted } = ekf.updateHeading(road.headingRad - ekf.psi, sigma, s.config.gate);
  if (accepted) s.stats.roadHeadingAccepted += 1;
  else s.stats.roadHeadingRejected += 1;
}

function updatePosition(s: NavState, matcher: ParticleFilter, { t1Us, distanceM }: OdometryChunk): void {
  if (t1Us - s.satellites.acceptedUs < s.roadPosition.trustedWindowUs) return;
  const pose = oneWayAlong(s, matcher, distanceM);
  if (!pose || pose.edge === null) return;

  s.map.nextRoadPositionM = distanceM + s.roadPosition.intervalM;
  const { ekf } = s.filter!;
  separateLostHeading(ekf);
  const covariance = roadCovariance(s, pose, distanceM);
  const { accepted } = ekf.updatePositionCovariance(
    pose.e - ekf.east,
    pose.n - ekf.north,
    covariance,
    s.config.gate,
  );
  if (accepted) s.stats.roadPositionAccepted += 1;
  else s.stats.roadPositionRejected += 1;
}

/**
 * How well the road tells the position. Across it, always; along it, once after each turn. The pose's own
 * covariance is turned into the road's axes, floored there, and turned back.
 */
function roadCovariance(
  { map, roadPosition }: NavState,
  { headingRad, covariance: [ee, en, nn] }: RoadPose,
  distanceM: number,
): [number, number, number] {
  const { inflation, minAlongSigmaM, minAcrossSigmaM, alongPerM } = roadPosition;
  const s = sin(headingRad);
  const c = cos(headingRad);
  const k = inflation * inflation;
  const alongVar = k * (s * s * ee + 2 * s * c * en + c * c * nn);
  const acrossVar = k * (c * c * ee - 2 * s * c * en + s * s * nn);
  const cross = k * (s * c * (ee - nn) + (c * c - s * s) * en);

  const firstSinceTurn = map.alongFromTurnM !== map.lastTurnM;
  map.alongFromTurnM = map.lastTurnM;
  const alongFloorM = Math.max(minAlongSigmaM, alongPerM * (distanceM - map.lastTurnM));
  const along = firstSinceTurn ? Math.max(alongVar, alongFloorM * alongFloorM) : UNKNOWN_VAR;
  const across = Math.max(acrossVar, minAcrossSigmaM * minAcrossSigmaM);
  return [
    s * s * along + 2 * s * c * cross + c * c * across,
    s * c * along + (c * c - s * s) * cross - s * c * across,
    c * c * along - 2 * s * c * cross + s * s * across,
  ];
}

function hasLostHeading({ filter, map, stats }: NavState): boolean {
  if (!filter || !isHeadingLost(filter.ekf)) return false;
  return map.lostHeading.isSettled(stats.obdDistanceM);
}

/** The car's place when it is known which road it drives and which way, though perhaps not how far along. */
function oneWayAlong(s: NavState, matcher: ParticleFilter, distanceM: number): RoadPose | null {
  const { map } = s;
  const { state, clusters } = matcher.output();
  const [heaviest] = clusters;
  if (!heaviest) return null;
  if (state === 'tracking') return heaviest;
  if (state === 'multimodal' && heaviest.weight >= LOST_SHARE && hasLostHeading(s)) return heaviest;
  if (state !== 'multimodal' || distanceM - map.lastTurnM < STRUNG_OUT_M) return null;

  const sameWay = clusters.filter(
    c => Math.abs(wrapAngle(c.headingRad - heaviest.headingRad)) <= SAME_WAY_RAD,
  );
  const weight = sameWay.reduce((sum, c) => sum + c.weight, 0);
  if (weight < matcher.config.trackingWeight) return null;
  const mean = (value: (c: (typeof sameWay)[number]) => number) =>
    sameWay.reduce((sum, c) => sum + c.weight * value(c), 0) / weight;
  const e = mean(c => c.e);
  const n = mean(c => c.n);
  return {
    e,
    n,
    headingRad: heaviest.headingRad,
    edge: heaviest.edge,
    covariance: [
      mean(c => c.covariance[0] + (c.e - e) * (c.e - e)),
      mean(c => c.covariance[1] + (c.e - e) * (c.n - n)),
      mean(c => c.covariance[2] + (c.n - n) * (c.n - n)),
    ],
  };
}
