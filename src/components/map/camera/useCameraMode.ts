import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import { nowMs } from '../../../platform/clock';
import { Emitter } from '../../../platform/emitter';
import { useNews } from '../../../providers/runtime';
import type { RouteSnapshot } from '../../../services/routing/routeSnapshot';
import type { Source } from '../../../services/source';
import { type CameraMode, type CameraState, cameraReducer, changeReason, INITIAL_CAMERA } from './cameraMode';

const FIRST_TICK_MS = 2000;
const TICK_MS = 1000;
/** A finger moves the map sixty times a second, and each gesture told draws the whole screen anew. */
export const TOUCH_TOLD_MS = 250;

export interface CameraModeInput {
  recording: boolean;
  /** True also while a trip lingers. */
  onTrip: boolean;
  /** The car drives, as far as is known: a speed that is lost on the way doesn't end a drive. */
  isMoving: boolean;
  routes: Source<RouteSnapshot | null>;
  /** Notes for the trip log. */
  log(text: string): void;
}

export interface CameraModeControl {
  cameraMode: CameraMode;
  setCameraMode(mode: CameraMode): void;
  /** The driver moved the map. */
  onGesture(): void;
  /** The camera button. */
  toggleCameraMode(): void;
  /** Another number each time the whole route is to be shown. */
  overview: number | null;
}

/** The camera of the home screen: it comes back to the car on the road and shows each new route whole. */
export function useCameraMode({
  recording,
  onTrip,
  isMoving,
  routes,
  log,
}: CameraModeInput): CameraModeControl {
  const [camera, send] = useReducer(cameraReducer, INITIAL_CAMERA);
  const [overview, setOverview] = useState<number | null>(null);
  const isLed = useLed(useNews(routes, isBothOrNone) !== null, isMoving);
  const isDriving = (recording || isLed) && isMoving;
  const isOnTrip = onTrip || isLed;

  useEffect(() => {
    if (!isDriving) return;
    const tick = () => {
      send({ type: 'driving', nowMs: nowMs() });
      timer = setTimeout(tick, TICK_MS);
    };
    let timer = setTimeout(tick, FIRST_TICK_MS);
    return () => clearTimeout(timer);
  }, [isDriving]);

  useEffect(() => {
    if (!isOnTrip) send({ type: 'tripEnded' });
  }, [isOnTrip]);

  const before = useRef(camera);
  const note = useEffectEvent(log);
  useEffect(() => {
    const reason = camera.mode === before.current.mode ? null : changeReason(before.current, camera);
    before.current = camera;
    if (reason) note(`camera ${camera.mode} by itself: ${reason}`);
  }, [camera]);

  // A new route draws much anew in any case: the whole screen only where it moves the camera.
  const seen = useRef(NO_ROUTE);
  const follow = useEffectEvent(() => {
    const step = followRoute(seen.current, routes.getSnapshot(), { camera, isMoving });
    seen.current = step.seen;
    if (step.send) send({ type: step.send });
    if (step.frames) setOverview(count => (count ?? 0) + 1);
  });
  useEffect(() => routes.subscribe(() => follow()), [routes]);
  useEffect(() => follow());

  const lastTouchMs = useRef(Number.NEGATIVE_INFINITY);
  return {
    cameraMode: camera.mode,
    setCameraMode: mode => send({ type: 'set', mode }),
    onGesture() {
      const now = nowMs();
      if (camera.freeBy === 'driver' && now - lastTouchMs.current < TOUCH_TOLD_MS) return;
      lastTouchMs.current = now;
      send({ type: 'gesture', nowMs: now });
    },
    toggleCameraMode() {
      send({ type: 'button', onTrip: isOnTrip });
      requestRecentre();
    },
    overview,
  };
}

const isBothOrNone = (a: RouteSnapshot | null, b: RouteSnapshot | null) => (a === null) === (b === null);

/** Whether the car has set off on its route. Without an adapter nobody records such a drive; red lights don't end it. */
function useLed(hasRoute: boolean, isMoving: boolean): boolean {
  const [isLed, setLed] = useState(false);
  const isStillLed = hasRoute && (isLed || isMoving);
  if (isStillLed !== isLed) setLed(isStillLed);
  return isStillLed;
}

/** Shorter routes are in view as they are. */
export const OVERVIEW_MIN_M = 1000;

/** What was last shown whole: compared as objects, which re-plans keep. */
export type SeenRoute = Partial<Pick<RouteSnapshot, 'destination' | 'alternatives'>>;

const NO_ROUTE: SeenRoute = {};

export interface RouteStep {
  seen: SeenRoute;
  send?: 'overview' | 'overviewEnded';
  /** The camera is to show the route whole, again if its alternatives came later. */
  frames?: boolean;
}

export function followRoute(
  seen: SeenRoute,
  route: RouteSnapshot | null,
  { camera, isMoving }: { camera: Pick<CameraState, 'overview' | 'freeBy'>; isMoving: boolean },
): RouteStep {
  if (!route) return seen.destination ? { seen: NO_ROUTE, send: 'overviewEnded' } : { seen };
  const { plan, destination, alternatives } = route;
  const hasAlternatives = alternatives !== undefined && alternatives.length > 0;
  if (destination !== seen.destination) {
    if (!plan || !(plan.lengthM >= OVERVIEW_MIN_M || hasAlternatives)) return { seen };
    const next = { destination, alternatives };
    // Whoever drives needs the road ahead, and gets no overview later either.
    return isMoving ? { seen: next } : { seen: next, send: 'overview', frames: true };
  }
  if (!hasAlternatives || alternatives === seen.alternatives) return { seen };
  return {
    seen: { destination, alternatives },
    frames: camera.overview && camera.freeBy === 'app',
  };
}

const recentre = new Emitter();

/** Lets the camera button of the phone bring the car's map back too. */
export function requestRecentre(): void {
  recentre.emit();
}

export const onRecentreRequest = recentre.on;
