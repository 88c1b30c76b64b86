import type { ParticleFilter } from '../particleFilter';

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
export class MapStart {
  private isDue = false;
  private nextCheckM = 0;
  /** Since when the roads have known the pose. */
  private poseFromM: number | null = null;

  /** The matcher begins anew, or nobody saw the car for a while. */
  restart(): void {
    this.isDue = false;
    this.nextCheckM = 0;
    this.poseFromM = null;
  }

  /** There are no roads any more. */
  cancel(): void {
    this.isDue = false;
  }

  /** Whether the filter is to start now; says so once. */
  takeDue(): boolean {
    const { isDue } = this;
    this.isDue = false;
    return isDue;
  }

  check(matcher: ParticleFilter, distanceM: number): void {
    if (distanceM < this.nextCheckM) return;
    const { config } = matcher;
    this.nextCheckM = distanceM + config.evalIntervalM;
    const pose = mapPose(matcher);
    if (!pose || matcher.directionShare(pose.headingRad, SAME_WAY_RAD) < config.mapStartDirectionShare) {
      this.poseFromM = null;
      return;
    }
    this.poseFromM ??= distanceM;
    if (distanceM - this.poseFromM < config.mapStartTrackingM || !matcher.isStraight) return;
    const windowM = config.mapStartRoadWindowM + pose.spreadM;
    const straight = matcher.straightRoadWeight({ windowM, toleranceRad: config.mapStartRoadStraightRad });
    if (straight >= config.trackingWeight) this.isDue = true;
  }
}
