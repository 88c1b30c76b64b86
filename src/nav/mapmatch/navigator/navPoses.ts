import { compassAngle } from '../../geo/angle';
import type { ImuSample } from '../imu';
import { isMatchedOffRoad } from './matcher';
import type { NavPose } from './navRecords';
import { freshSpeed, type NavState, readsZero, sinceTrustedM } from './navState';

/** Without a trusted fix this recently, a pose is stored as less certain than the filter believes. */
const TRUSTED_WITHIN_M = 300;
const UNTRUSTED_SIGMA_M = 30;

/** Where the car is parked: the pose taken before anything could spoil it, else where it stands now. */
export function parkedPose(s: NavState): NavPose | null {
  return s.parked.frozen ?? standingPose(s) ?? s.parked.stopped;
}

/** The pose of a car under way. */
export function drivePose(s: NavState): NavPose | null {
  if (readsZero(s) || s.lastTUs === null || !freshSpeed(s, s.lastTUs)) return null;
  const pose = poseNow(s);
  if (pose) pose.speedMps = Math.abs(s.filter!.ekf.speed);
  return pose;
}

/** The pose while the car stands, else null. */
export function standingPose(s: NavState): NavPose | null {
  const stands = s.standstill || (s.lastTUs !== null && freshSpeed(s, s.lastTUs)?.rawKph === 0);
  const pose = stands ? poseNow(s) : null;
  if (pose && isMatchedOffRoad(s)) pose.offRoad = true;
  return pose;
}

function poseNow(s: NavState): NavPose | null {
  if (!s.filter || !s.frame) return null;
  const { ekf } = s.filter;
  const trusted = (sinceTrustedM(s) ?? Number.POSITIVE_INFINITY) <= TRUSTED_WITHIN_M;
  const { lat, lon } = s.frame.toCoordinate(ekf.east, ekf.north);
  return {
    lat,
    lon,
    headingRad: compassAngle(ekf.psi),
    posSigmaM: trusted ? ekf.positionSigma : Math.max(UNTRUSTED_SIGMA_M, ekf.positionSigma),
    headingSigmaRad: ekf.psiSigma,
  };
}

/**
 * Keeps the pose when the driver takes the phone or switches the engine off, since what the phone measures from
 * then on is the driver walking away.
 */
export function watchParking(s: NavState, sample: ImuSample, handled: boolean): void {
  const { parked } = s;
  if (!parked.frozen && (handled || (parked.engine === 'off' && readsZero(s)))) {
    parked.freeze(standingPose(s) ?? (readsZero(s) ? parked.stopped : null));
  }
  const speedStopped = s.lastSpeed !== null && !freshSpeed(s, sample.tUs);
  parked.watch((parked.engine === 'off' || speedStopped) && !s.storedPose.isUnconfirmed);
}
