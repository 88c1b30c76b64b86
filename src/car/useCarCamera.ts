/*
 * Turns the gestures that the car reports into camera state and into direct calls on the map.
 * Moves and taps go straight to the map handle, while the reducer decides whether the camera
 * follows or is free. Zooming takes one of two ways: a shift kept here while following, the map's
 * own zoom once free. A tick during a drive lets the reducer see time pass.
 */
import { type RefObject, useEffect, useEffectEvent, useReducer, useState } from 'react';
import { shiftedFollowZoom } from '../components/map/camera/cameraMath';
import { cameraReducer, INITIAL_CAMERA } from '../components/map/camera/cameraMode';
import { onRecentreRequest, TOUCH_TOLD_MS } from '../components/map/camera/useCameraMode';
import type { MapControlHandle } from '../components/map/MapSurface';
import { nowMs } from '../platform/clock';
import { androidAuto, type CarMapGesture } from '../platform/modules/carScreen';

const DRIVING_TICK_MS = 1000;
const FIRST_CAMERA = { ...INITIAL_CAMERA, mode: INITIAL_CAMERA.driving };

/** The camera of a map that takes no touches itself: the car tells what the driver's fingers do. */
export function useCarCamera(isDriving: boolean, control: RefObject<MapControlHandle | null>) {
  const [camera, send] = useReducer(cameraReducer, FIRST_CAMERA);
  const [zoomShift, setZoomShift] = useState(0);
  const isFree = camera.mode === 'free';

  const touch = () => {
    // Scrolls come in bursts, so the reducer hears of a touch again only after TOUCH_TOLD_MS. A
    // camera not yet freed by the driver is told at once.
    const now = nowMs();
    if (camera.freeBy !== 'driver' || now - camera.touchMs >= TOUCH_TOLD_MS)
      send({ type: 'gesture', nowMs: now });
  };

  /** A map that follows the car is brought nearer to it; a free one to the fingers. */
  const zoom = (factor: number, focus: [x: number, y: number] | null, isStep: boolean) => {
    // In zoom levels a factor of 2 adds 1 and a factor of 0.5 takes 1 away.
    if (!isFree) return setZoomShift(shift => shiftedFollowZoom(shift, Math.log2(factor)));
    touch();
    control.current?.zoom(factor, focus, isStep);
  };

  const onGesture = useEffectEvent((gesture: CarMapGesture) => {
    // The defaults change nothing: factor 1 keeps the scale, and −1 for x or y means that no focus
    // was given.
    const { kind, dx = 0, dy = 0, vx = 0, vy = 0, factor = 1, by = 0, x = -1, y = -1 } = gesture;
    switch (kind) {
      case 'scroll':
        touch();
        return control.current?.pan(dx, dy);
      case 'fling':
        touch();
        return control.current?.fling(vx, vy);
      case 'scale':
        return zoom(factor, x >= 0 && y >= 0 ? [x, y] : null, false);
      case 'zoom':
        return zoom(2 ** by, null, true);
      case 'click':
        return control.current?.tap(x, y);
      case 'recentre':
        // The shift is dropped also while following, where no mode has to change.
        setZoomShift(0);
        if (isFree) send({ type: 'button', onTrip: false });
    }
  });
  useEffect(() => {
    const subscription = androidAuto?.addListener('onMapGesture', gesture => onGesture(gesture));
    const forget = onRecentreRequest(() => onGesture({ kind: 'recentre' }));
    return () => {
      subscription?.remove();
      forget();
    };
  }, []);

  useEffect(() => {
    if (!isDriving) return;
    const timer = setInterval(() => send({ type: 'driving', nowMs: nowMs() }), DRIVING_TICK_MS);
    return () => clearInterval(timer);
  }, [isDriving]);

  const isAway = isFree || zoomShift !== 0;
  useEffect(() => {
    // Without its button the map still comes back by itself.
    androidAuto?.setRecentre?.(isAway).catch(() => {});
  }, [isAway]);

  return { mode: camera.mode, zoomShift };
}
