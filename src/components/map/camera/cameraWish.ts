import type { Insets } from '../../../platform/display';
import type { CameraMode } from './cameraMode';

/** What covers the view's edges, which may depend on where the dot lies: as a share of the height from the top. */
export type DotInsets = Insets | ((dotAt: number) => Insets);

/** What a screen wants to see on its map. Lengths are points. */
export interface CameraWish {
  mode: CameraMode;
  /** The way that is up in "follow-heading"; null when none is known. */
  headingUpRad: number | null;
  /** Shows the dot together with the satellite fix that is not believed. */
  ghostView?: boolean;
  /** Another number each time the whole route is to be shown. */
  overview?: number | null;
  /** Zoom levels by which the camera follows nearer. */
  zoomShift?: number;
  /** Where panels cover the map: the dot keeps out of there. */
  insets?: DotInsets;
  /** Where the dot lies with the way of travel up, as a share of the free height from its top. */
  headingUpDotAt?: number;
  /** What cards cover when a route is shown whole; without it the usual room stays free. */
  framePadding?: Insets;
  /** The driver moved the map. */
  onGesture?(): void;
  /** Notes for the trip log. */
  log?(text: string): void;
}
