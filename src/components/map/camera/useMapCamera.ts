import { type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import type { LatLon } from '../../../nav/geo/frame';
import { type Insets, useWindow } from '../../../platform/display';
import type { MapCameraHandle } from '../../../platform/map';
import { useNews, useRuntime } from '../../../providers/runtime';
import { refusedFix } from '../../../services/position/refusedFix';
import type { ShownPosition } from '../../../services/position/shownPosition';
import { isMoving, mapBearingDeg } from '../orientation/headingUp';
import type { PlacingStep } from '../placingSteps';
import { CameraDirector } from './cameraDirector';
import type { Size } from './cameraMath';
import type { CameraMode } from './cameraMode';
import { type DotInsets, modeCamera, type NativeCamera, nativeCamera, shownMode } from './followCamera';

export interface MapCameraInput {
  /** The map has its style and its puck. */
  mapReady: boolean;
  /** Points; 0 until the map is laid out. */
  mapSize: Size;
  insets: DotInsets;
  /** Added to the zooms at which the camera follows. */
  zoomOffset: number;
  headingUpDotAt: number;
  mode: CameraMode;
  headingUpRad: number | null;
  ghostView: boolean;
  placing: PlacingStep;
  placeFrom: LatLon | null;
  overview: number | null;
  framePadding?: Insets;
  onCenter?(center: LatLon): void;
  onUserInteraction(): void;
  logCamera?(text: string): void;
}

export interface MapCameraControl {
  cameraRef: RefObject<MapCameraHandle | null>;
  /** Told of the map's movements and of fingers that never touch it. */
  director: CameraDirector;
  native: NativeCamera;
}

/** Turns what the screen wants to see into what the map view is told. */
export function useMapCamera(input: MapCameraInput): MapCameraControl {
  const { mapReady, mapSize, mode, zoomOffset, headingUpRad, ghostView } = input;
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
  const native = nativeCamera({
    ...input,
    mode: mapReady && !ghostView ? shown : 'free',
    hasMoved: hasMoved.current,
    position,
    view,
    window,
  });

  // Children's effects run first: the map view has stopped following when the camera gets another move.
  useEffect(() => {
    const now = dot.getSnapshot();
    director.update({
      ...input,
      shownMode: shown,
      modeCamera: modeCamera(shown, zoomOffset),
      view,
      position: now,
      ghost: refusedFix(now),
      route: routes.getSnapshot(),
      askedBearing:
        shown !== 'follow-heading' ? 0 : headingUpRad === null ? null : mapBearingDeg(headingUpRad),
      log: input.logCamera,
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
