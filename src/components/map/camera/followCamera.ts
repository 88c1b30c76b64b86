import { dotAnchor } from '../../../config/mapPuck';
import { fitCircleZoom } from '../../../config/mapScale';
import type { MapCameraProps } from '../../../platform/map';
import type { ShownPosition } from '../../../services/position/shownPosition';
import type { Size } from './cameraMath';
import type { CameraMode } from './cameraMode';
import type { DotInsets } from './cameraWish';

export interface ModeCamera {
  zoom: number;
  pitch: number;
}

const MODE_CAMERAS: Record<Exclude<CameraMode, 'free'>, ModeCamera> = {
  follow: { zoom: 16, pitch: 0 },
  'follow-heading': { zoom: 17, pitch: 50 },
};

const FOLLOW_MS = 450;
/** Share of the window's shorter side that the radius of the position's uncertainty takes. */
const CIRCLE_SHARE = 0.35;
const SMALLEST_CIRCLE_M = 5;

/** Null while the camera is left alone. */
export function modeCamera(mode: CameraMode, zoomOffset: number): ModeCamera | null {
  if (mode === 'free') return null;
  const { zoom, pitch } = MODE_CAMERAS[mode];
  return { zoom: zoom + zoomOffset, pitch };
}

/** A car that drives in a direction nobody knows is followed north up: the map would keep a chance direction. */
export function shownMode(
  mode: CameraMode,
  { headingUpRad, isMoving }: { headingUpRad: number | null; isMoving: boolean },
): CameraMode {
  return mode === 'follow-heading' && headingUpRad === null && isMoving ? 'follow' : mode;
}

export interface FollowInput {
  /** The mode as shown; null for one that doesn't follow, or a map that can't yet. */
  mode: CameraMode;
  zoomOffset: number;
  position: ShownPosition | null;
  /** The car has driven since the map is there. */
  hasMoved: boolean;
  view: Size;
  window: Size;
  insets: DotInsets;
  /** Where the dot lies in the free height when the way of travel is up, as a share from its top. */
  headingUpDotAt: number;
}

/** What the map view is told: the dot's place in the view, and how to follow it. */
export interface NativeCamera {
  anchor: { x: number; y: number };
  follow: Pick<MapCameraProps, 'tracking' | 'zoom' | 'pitch' | 'bearing' | 'durationMs'> | null;
}

export function nativeCamera({
  mode,
  zoomOffset,
  position,
  hasMoved,
  view,
  window,
  insets,
  headingUpDotAt,
}: FollowInput): NativeCamera {
  const camera = modeCamera(mode, zoomOffset);
  const anchorAt = (dotAt: number) =>
    dotAnchor(view, typeof insets === 'function' ? insets(dotAt) : insets, dotAt);
  if (!camera || !position) return { anchor: anchorAt(0.5), follow: null };
  const isHeadingUp = mode === 'follow-heading';
  // Before the first drive the whole uncertainty is in view; on the road a restless zoom would only distract.
  const zoom = hasMoved
    ? camera.zoom
    : fitCircleZoom(position.lat, {
        radiusM: Math.max(SMALLEST_CIRCLE_M, position.accuracyM),
        radiusPt: CIRCLE_SHARE * Math.min(window.width, window.height),
        maxZoom: camera.zoom,
      });
  return {
    anchor: anchorAt(isHeadingUp && zoom >= camera.zoom ? headingUpDotAt : 0.5),
    follow: {
      tracking: isHeadingUp ? 'course' : 'plain',
      zoom,
      pitch: camera.pitch,
      ...(!isHeadingUp && { bearing: 0 }),
      durationMs: FOLLOW_MS,
    },
  };
}
