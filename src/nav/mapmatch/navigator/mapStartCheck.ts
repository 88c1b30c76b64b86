import type { ParticleFilter } from '../particleFilter';
import type { NavState } from './state';

const SAME_WAY_RAD = Math.PI / 4;

/** The pose that the roads alone suggest. */
export interface MapPose {
  e: number;
  n: number;
  headingRad: number;
  spreadM: number;
  headingSpreadRad: number;
}

/** Null while the cloud is not yet of one mind. */
export function mapPose(matcher: ParticleFilter): MapPose | null {
  if (!matcher.isActive) return null;
  const { state, clusters } = matcher.output();
  if (state === 'tracking') return clusters[0];
  const { trackingWeight, mapStartHeadingSpreadRad, mapStartSpreadM } = matcher.config;
  const pose = matcher.dominantHeading();
  const settled =
    pose.weight >= trackingWeight &&
    pose.headingSpreadRad <= mapStartHeadingSpreadRad &&
    pose.spreadM <= mapStartSpreadM;
  return settled ? pose : null;
}

/**
 * Without satellites the shape of the drive finds the car on the roads. Once the pose found there has held for
 * a while, on straight road, the filter starts from it at the next step in time.
 */
export function checkMapStart({ map }: NavState, matcher: ParticleFilter, distanceM: number): void {
  if (distanceM < map.nextStartCheckM) return;
  const { config } = matcher;
  map.nextStartCheckM = distanceM + config.evalIntervalM;
  const pose = mapPose(matcher);
  if (!pose || matcher.directionShare(pose.headingRad, SAME_WAY_RAD) < config.mapStartDirectionShare) {
    map.trackingFromM = null;
    return;
  }
  map.trackingFromM ??= distanceM;
  if (distanceM - map.trackingFromM < config.mapStartTrackingM || !matcher.isStraight) return;
  const windowM = config.mapStartRoadWindowM + pose.spreadM;
  const straight = matcher.straightRoadWeight({ windowM, toleranceRad: config.mapStartRoadStraightRad });
  if (straight >= config.trackingWeight) map.startDue = true;
}
