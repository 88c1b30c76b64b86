import { isApproximate } from '../../position/possibleSpeed';
import type { ShownPosition } from '../../position/shownPosition';
import type { RouteStart } from '../search/snapping';

export const STANDING_MPS = 1;

/** The car as the start of a search. */
export function startFrom(position: ShownPosition): RouteStart {
  const { lat, lon, accuracyM, headingRad, headingSigmaRad, speedMps } = position;
  return { lat, lon, accuracyM, headingRad, headingSigmaRad, speedMps };
}

export function isStanding({ speedMps }: ShownPosition): boolean {
  return speedMps !== undefined && speedMps < STANDING_MPS;
}

/** False for a plain satellite fix that may be jammed or spoofed, and for Wi-Fi, which may know an old address. */
export function isReliable(position: ShownPosition): boolean {
  return position.source !== 'gnss' || (position.trust === 'TRUSTED' && !isApproximate(position));
}
