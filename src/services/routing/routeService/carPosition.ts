import type { ShownPosition } from '../../position/shownPosition';
import type { RouteStart } from '../search/routeSearch';

const STANDING_MPS = 1;

/** The car as the start of a search. */
export function startFrom(position: ShownPosition): RouteStart {
  const { lat, lon, accuracyM, headingRad, headingSigmaRad, speedMps } = position;
  return { lat, lon, accuracyM, headingRad, headingSigmaRad, speedMps };
}

export function isStanding({ speedMps }: ShownPosition): boolean {
  return speedMps !== undefined && speedMps < STANDING_MPS;
}

/** False for a plain satellite fix that may be jammed or spoofed. */
export function isReliable({ source, trust }: ShownPosition): boolean {
  return source !== 'gnss' || trust === 'TRUSTED';
}
