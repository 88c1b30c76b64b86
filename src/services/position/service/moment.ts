import { type LatLon, LocalFrame } from '../../../nav/geo/frame';
import { ahead } from '../puck/localMetres';
import type { ShownPosition } from '../shownPosition';
import type { PositionState } from './state';

/** So long after an accepted satellite fix the dot counts as fused with it. */
const FUSED_WINDOW_US = 3_000_000;

/** What all dots of one publication have in common. */
export interface Moment {
  nowUs: number;
  trust: ShownPosition['trust'];
  timestamp: number;
  lastTrustedFixAt?: number;
}

/** Satellites have just borne out where the car is. */
export function isFused({ run }: PositionState, { trust, nowUs }: Pick<Moment, 'trust' | 'nowUs'>): boolean {
  return trust === 'TRUSTED' && nowUs - run.acceptedSatelliteUs < FUSED_WINDOW_US;
}

/** The place so far on. */
export function led({ lat, lon }: LatLon, headingRad: number | undefined, leadM: number): LatLon {
  if (headingRad === undefined || !(leadM > 0)) return { lat, lon };
  return new LocalFrame({ lat, lon }).toCoordinate(...ahead(headingRad, leadM));
}
