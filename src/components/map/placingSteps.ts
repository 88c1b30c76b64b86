import type { LatLon } from '../../nav/geo/frame';

/** The driver puts the car on the map: first its place, then the way it faces. */
export type PlacingStep = 'position' | 'heading' | null;

export interface PlacedMark {
  at: LatLon;
  /** Null until it was given. */
  headingRad: number | null;
  /** Still being placed. */
  draft: boolean;
}

/** Below it the car counts as standing. */
export const STANDING_MPS = 1;
