import type { LatLon } from '../../geo/frame';
import { haversineM } from '../../geo/geodesy';
import type { IntegrityConfig } from './config';

/**
 * A place on the navigator's relative track, whose origin and rotation nobody knows. Points of different epochs
 * have nothing to do with each other.
 */
export interface TrackPoint {
  e: number;
  n: number;
  epoch: number;
}

/** A satellite fix with what the car knew of its own motion at that moment. */
export interface SeenFix extends LatLon {
  tUs: number;
  sigmaM: number;
  /** The odometer, which stands still while the car's speed is unknown. */
  distanceM: number;
  /** For how long the odometer has stood still. */
  unknownSpeedS: number;
  track: TrackPoint | null;
  /** Fixes of one segment follow each other without a gap or a jump. */
  segment: number;
}

/** Where the car is by another word than that of satellites. */
export type KnownPlace = Omit<SeenFix, 'track' | 'segment'>;

/** The farthest that the car can have come from one fix to another, errors of both included. */
export function reachM(from: SeenFix, to: SeenFix, config: IntegrityConfig): number {
  const drivenM = Math.max(0, to.distanceM - from.distanceM);
  const blindS = Math.max(0, to.unknownSpeedS - from.unknownSpeedS);
  const elapsedS = Math.max(0, (to.tUs - from.tUs) / 1_000_000);
  return (
    config.odometryScale * drivenM +
    config.maxSpeedMps * blindS +
    config.walkMps * elapsedS +
    config.reachSigmas * combinedSigma(from.sigmaM, to.sigmaM) +
    config.reachMarginM
  );
}

export function outOfReach(from: SeenFix, to: SeenFix, config: IntegrityConfig): boolean {
  return haversineM(from, to) > reachM(from, to, config);
}

/** Whether nothing on wheels or water can have come from one fix to the other. */
export function leapt(
  from: KnownPlace,
  to: KnownPlace,
  { maxSpeedMps, reachMarginM }: IntegrityConfig,
): boolean {
  return haversineM(from, to) > (maxSpeedMps * Math.max(0, to.tUs - from.tUs)) / 1_000_000 + reachMarginM;
}

export function combinedSigma(a: number, b: number): number {
  return Math.sqrt(a * a + b * b);
}
