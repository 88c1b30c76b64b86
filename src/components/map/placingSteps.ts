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

/** The placing of the car as far as the map takes part in it. */
export interface MapPlacing {
  step: PlacingStep;
  /** Where the map begins to look for the car's place. */
  from: LatLon | null;
  mark: PlacedMark | null;
  /** Told the map's middle while the place is chosen. */
  setCenter(center: LatLon): void;
  /** Told where the driver taps while the way is chosen that the car faces. */
  aim(at: LatLon): void;
}

/** Below it the car counts as standing. */
export const STANDING_MPS = 1;
