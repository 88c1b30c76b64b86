import { type RefObject, useEffect, useRef } from 'react';
import { nativePuckStyle } from '../../config/mapPuck';
import { deg } from '../../nav/geo/angle';
import { getAppState } from '../../platform/appState';
import type { MapViewHandle } from '../../platform/map';
import { useRuntime } from '../../providers/runtime';
import type { PuckFeeder } from '../../services/position/puck/puckFeeder';
import type { Scheme } from '../../theme/palette';
import type { CompassHeading } from './orientation/compassHeading';
import { mapBearingDeg } from './orientation/headingUp';

const MIDDLE = { x: 0.5, y: 0.5 };

interface PuckSource {
  /** The map has its style. */
  loaded: boolean;
  scheme: Scheme;
  /** The puck's place in the view while the camera follows. */
  anchor: { x: number; y: number };
  /** Told whether the map draws the puck. */
  onSet(isSet: boolean): void;
}

/** Has the map draw the puck of the app's own position. */
export function usePuckSource(
  map: RefObject<MapViewHandle | null>,
  { loaded, scheme, anchor, onSet }: PuckSource,
): void {
  useEffect(() => {
    const view = map.current;
    if (!loaded || !view) return;
    return () => {
      onSet(false);
      // The view may be gone already, and the puck with it.
      view.setUserLocationSource('device', MIDDLE).catch(() => {});
    };
  }, [map, loaded, onSet]);

  useEffect(() => {
    const view = map.current;
    if (!loaded || !view) return;
    let isOver = false;
    view.setUserLocationSource('app', anchor, nativePuckStyle(scheme)).then(
      () => !isOver && onSet(true),
      () => console.warn('the map takes no puck of the app'),
    );
    return () => {
      isOver = true;
    };
  }, [map, loaded, scheme, anchor, onSet]);
}

export interface FedPuck {
  /** The map can draw the puck. */
  ready: boolean;
  /** The puck is fed also while the app is not in front. */
  always: boolean;
  hidden: boolean;
  /** Shown in place of the car's course. */
  compass: CompassHeading | null;
}

/** Keeps the puck moving. */
export function useFedPuck(map: RefObject<MapViewHandle | null>, fed: FedPuck): void {
  const { puckFeed } = useRuntime();
  const { ready, always, hidden } = fed;
  const courseDeg = fed.compass && mapBearingDeg(fed.compass.headingRad);
  const halfDeg = fed.compass && deg(fed.compass.uncertaintyRad);

  // The feeder asks between two drawings, and has to find the latest answers.
  const latest = useRef(NOT_FED);
  const registration = useRef<ReturnType<PuckFeeder['register']> | null>(null);
  useEffect(() => {
    const compass = courseDeg !== null && halfDeg !== null ? { courseDeg, halfDeg } : null;
    latest.current = { always, hidden, compass };
    // At once: a standing car may not get its next position soon.
    registration.current?.compassTurned();
  }, [always, hidden, courseDeg, halfDeg]);

  useEffect(() => {
    const view = map.current;
    if (!ready || !view) return;
    const registered = puckFeed.register(view, {
      active: () => latest.current.always || getAppState() === 'active',
      hidden: () => latest.current.hidden,
      compass: () => latest.current.compass,
    });
    registration.current = registered;
    return () => {
      registered.unregister();
      registration.current = null;
    };
  }, [map, ready, puckFeed]);
}

interface Answers {
  always: boolean;
  hidden: boolean;
  compass: { courseDeg: number; halfDeg: number } | null;
}

const NOT_FED: Answers = { always: false, hidden: false, compass: null };
