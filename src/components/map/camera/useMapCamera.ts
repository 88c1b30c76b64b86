import { type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { type Insets, useWindow } from '../../../platform/display';
import type { MapCameraHandle } from '../../../platform/map';
import { useNews, useRuntime } from '../../../providers/runtime';
import { refusedFix } from '../../../services/position/refusedFix';
import type { ShownPosition } from '../../../services/position/shownPosition';
import { isMoving, mapBearingDeg } from '../orientation/headingUp';
import type { MapPlacing } from '../placingSteps';
import { CameraDirector } from './cameraDirector';
import type { Size } from './cameraMath';
import type { CameraWish } from './cameraWish';
import { modeCamera, type NativeCamera, nativeCamera, shownMode } from './followCamera';

/** The map as it is, whatever the screen wishes. */
export interface CameraMap {
  /** It has its style and its puck. */
  mapReady: boolean;
  /** Points; 0 until the map is laid out. */
  mapSize: Size;
  /** How much larger than a phone's the screen draws. */
  screenScale?: number;
  placing?: MapPlacing;
}

export interface MapCameraControl {
  cameraRef: RefObject<MapCameraHandle | null>;
  /** Told of the map's movements and of fingers that never touch it. */
  director: CameraDirector;
  native: NativeCamera;
}

const NO_INSETS: Insets = { top: 0, bottom: 0, left: 0, right: 0 };
const HEADING_UP_DOT_AT = 0.8;

/** Turns what the screen wants to see into what the map view is told. */
export function useMapCamera(
  wish: CameraWish,
  { mapReady, mapSize, screenScale = 1, placing }: CameraMap,
): MapCameraControl {
  const { mode, headingUpRad, ghostView, zoomShift = 0 } = wish;
  const { insets = NO_INSETS, headingUpDotAt = HEADING_UP_DOT_AT } = wish;
  const { position: dot, routes } = useRuntime();
  const cameraRef = useRef<MapCameraHandle>(null);
  const [director] = useState(() => new CameraDirector(() => cameraRef.current));
  const window = useWindow();
  const view = {
    width: mapSize.width > 0 ? mapSize.width : window.width,
    height: mapSize.height > 0 ? mapSize.height : window.height,
  };
  const hasMoved = useRef(false);
  const position = useNews(dot, (a, b) => isSameView(a, b, hasMoved.current));
  hasMoved.current ||= isMoving(position);

  const shown = shownMode(mode, { headingUpRad, isMoving: isMoving(position) });
  const zoomOffset = zoomShift - Math.log2(screenScale);
  const native = nativeCamera({
    mode: mapReady && !ghostView ? shown : 'free',
    zoomOffset,
    position,
    hasMoved: hasMoved.current,
    view,
    window,
    insets,
    headingUpDotAt,
  });

  // Children's effects run first: the map view has stopped following when the camera gets another move.
  useEffect(() => {
    const now = dot.getSnapshot();
    director.update({
      ...wish,
      mapReady,
      placing,
      shownMode: shown,
      modeCamera: modeCamera(shown, zoomOffset),
      askedBearing:
        shown !== 'follow-heading' ? 0 : headingUpRad === null ? null : mapBearingDeg(headingUpRad),
      view,
      position: now,
      ghost: refusedFix(now),
      route: routes.getSnapshot(),
    });
  });
  useEffect(() => () => director.dispose(), [director]);

  const { anchor, follow } = native;
  const { x, y } = anchor;
  const steadyAnchor = useMemo(() => ({ x, y }), [x, y]);
  return { cameraRef, director, native: { anchor: steadyAnchor, follow } };
}

/** The map view goes along with the puck by itself; before the first drive the uncertainty tells how near it looks. */
function isSameView(a: ShownPosition | null, b: ShownPosition | null, hasMoved: boolean): boolean {
  return (
    !a === !b &&
    isMoving(a) === isMoving(b) &&
    !refusedFix(a) === !refusedFix(b) &&
    (hasMoved || a?.accuracyM === b?.accuracyM)
  );
}
