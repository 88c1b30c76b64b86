import type { ShownPosition } from './shownPosition';

/** A dot that may be this far off, as one from poor satellites, still shows at which junction the car is. */
const AT_JUNCTION_M = 50;
/** A dot that may be farther off still tells of places so many times as far ahead. */
const TIMES_AHEAD = 8;
/** A dot that may be farther off than this tells of no place. */
const LOST_M = 500;

/**
 * From how many metres ahead on the dot can tell the driver of a place: 0 when it knows the car's junction, infinite when
 * it doesn't know where the car is.
 */
export function speaksFromM({
  accuracyM,
  source,
  trust,
  poseQuestion,
}: Pick<ShownPosition, 'accuracyM' | 'source' | 'trust' | 'poseQuestion'>): number {
  // It is where refused satellites put it, or where the driver is asked whether the car is.
  const isInDoubt = (source === 'gnss' && trust === 'UNTRUSTED') || poseQuestion !== undefined;
  if (isInDoubt || !(accuracyM <= LOST_M)) return Number.POSITIVE_INFINITY;
  return accuracyM <= AT_JUNCTION_M ? 0 : TIMES_AHEAD * accuracyM;
}
