import type { IntegrityConfig } from './config';
import { combinedSigma, type SeenFix } from './seenFix';

/** A place where the dead reckoning may have the car, as seen from the fix. */
export interface DrHypothesis {
  distanceM: number;
  sigmaM: number;
}

export function isNear(
  h: DrHypothesis,
  { sigmaM }: SeenFix,
  config: IntegrityConfig,
  sigmas = config.reacquireSigmas,
): boolean {
  return h.distanceM <= Math.max(sigmas * combinedSigma(h.sigmaM, sigmaM), config.reacquireFloorM);
}

/** Near a place so certain that a false stream won't pass it by chance. */
export function isNearSure(
  hypotheses: readonly DrHypothesis[] | null,
  seen: SeenFix,
  config: IntegrityConfig,
  sigmas = config.reacquireSigmas,
): boolean {
  return (
    hypotheses?.some(h => h.sigmaM <= config.reacquireSegmentSigmaM && isNear(h, seen, config, sigmas)) ??
    false
  );
}

export function isFar(
  hypotheses: readonly DrHypothesis[],
  { sigmaM }: SeenFix,
  { farSigmas, farFloorM }: IntegrityConfig,
): boolean {
  return hypotheses.every(
    h => !(h.distanceM <= Math.max(farSigmas * combinedSigma(h.sigmaM, sigmaM), farFloorM)),
  );
}

export function nearestM(hypotheses: readonly DrHypothesis[]): number {
  return Math.min(...hypotheses.map(h => h.distanceM));
}
