import { useEffect, useState } from 'react';
import { deg, rad } from '../../../nav/geo/angle';
import { getAppState, onAppState } from '../../../platform/appState';
import { useRuntime } from '../../../providers/runtime';
import type { Vector3 } from '../../../vehicle/sensors/sensorRecords';
import { useDisplayRotation } from './displayRotation';

/** Degrees by which the map is to be turned on a phone that lies on its side while its picture doesn't turn. */
export type MapTurn = 0 | 90 | -90;

/** Of gravity, so much must lie in the plane of the screen: a flat phone has no upper side. */
const FLAT_SHARE = 0.5;
/** A tilt so near to the present turn keeps it. */
const KEPT_WITHIN_DEG = 60;
export const TURN_HOLD_US = 700_000;

/** Gravity in the axes of the picture, from those of the phone. */
export function screenGravity([x, y, z]: Vector3, rotationDeg: number): Vector3 {
  if (rotationDeg === 0) return [x, y, z];
  const [sin, cos] = [Math.sin(rad(rotationDeg)), Math.cos(rad(rotationDeg))];
  return [x * cos - y * sin, x * sin + y * cos, z];
}

export function turnFor([x, y, z]: Vector3, turn: MapTurn): MapTurn {
  if (Math.hypot(x, y) < FLAT_SHARE * Math.hypot(x, y, z)) return turn;
  const tiltDeg = deg(Math.atan2(-x, -y));
  const off = Math.abs(tiltDeg - turn);
  if (Math.min(off, 360 - off) <= KEPT_WITHIN_DEG) return turn;
  const quarters = Math.round(tiltDeg / 90);
  if (Math.abs(quarters) === 2) return turn;
  return quarters === 0 ? 0 : quarters > 0 ? 90 : -90;
}

/** A turn and what may take its place, if it lasts. */
export interface TurnWatch {
  turn: MapTurn;
  candidate: MapTurn;
  sinceUs: number;
}

export const UPRIGHT: TurnWatch = { turn: 0, candidate: 0, sinceUs: 0 };

export function watchTurn(watch: TurnWatch, gravity: Vector3, tUs: number): TurnWatch {
  const { turn, candidate, sinceUs } = watch;
  const next = turnFor(gravity, turn);
  if (next === turn) return forget(watch);
  if (next !== candidate) return { turn, candidate: next, sinceUs: tUs };
  return tUs - sinceUs >= TURN_HOLD_US ? { turn: next, candidate: next, sinceUs: tUs } : watch;
}

function forget(watch: TurnWatch): TurnWatch {
  return watch.candidate === watch.turn ? watch : { ...watch, candidate: watch.turn };
}

/** Listens to the motion sensors while somebody else runs them. */
export function useMapTurn(enabled: boolean): MapTurn {
  const { sensors } = useRuntime();
  const rotation = useDisplayRotation();
  const [found, setFound] = useState<{ rotation: number; turn: MapTurn }>({ rotation, turn: 0 });

  useEffect(() => {
    if (!enabled) return;
    let watch = UPRIGHT;
    // What was found before would otherwise stay, as an upright phone finds nothing new.
    setFound({ rotation, turn: 0 });
    const stopListening = [
      sensors.imu.on(({ motion }) => {
        if (getAppState() !== 'active') return;
        const { turn } = watch;
        for (const { gravity, timestampUs } of motion) {
          watch = watchTurn(watch, screenGravity(gravity, rotation), timestampUs);
        }
        if (watch.turn !== turn) setFound({ rotation, turn: watch.turn });
      }),
      onAppState(() => {
        watch = forget(watch);
      }),
    ];
    return () => {
      for (const stop of stopListening) stop();
    };
  }, [enabled, rotation, sensors]);

  return enabled && found.rotation === rotation ? found.turn : 0;
}
