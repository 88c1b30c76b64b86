import type { RefObject } from 'react';
import type { LatLon } from '../../../nav/geo/frame';
import type { MapCameraHandle, MapViewHandle } from '../../../platform/map';
import { FLING_EASE_MS, FLING_S, pannedCenter, type Size, zoomedCenter } from './cameraMath';

const ZOOM_EASE_MS = 300;

/** Moves the map for a screen whose touches don't reach it. Lengths are points. */
export interface MapControl {
  /** A positive `dx` shows more of what lies to the right. */
  pan(dx: number, dy: number): void;
  /** Points per second in the finger's direction. */
  fling(vx: number, vy: number): void;
  /** About a point of the view, or about its middle. */
  zoom(factor: number, focus: [x: number, y: number] | null, animated?: boolean): void;
}

interface Move {
  dx: number;
  dy: number;
  factor: number;
  focus: [x: number, y: number] | null;
  /** 0 jumps. */
  durationMs: number;
}

const NOWHERE: Move = { dx: 0, dy: 0, factor: 1, focus: null, durationMs: 0 };

export interface MapHandles {
  view: RefObject<MapViewHandle | null>;
  camera: RefObject<MapCameraHandle | null>;
  size: RefObject<Size>;
  /** Called before each gesture is carried out. */
  onGesture(): void;
}

/** Gestures come faster than the map answers where it is: those that wait become one move. */
export function createMapControl({ view, camera, size, onGesture }: MapHandles): MapControl {
  let pending = NOWHERE;
  let isBusy = false;

  function add(move: Partial<Move>): void {
    onGesture();
    const { dx = 0, dy = 0, factor = 1, focus = pending.focus, durationMs = 0 } = move;
    pending = {
      dx: pending.dx + dx,
      dy: pending.dy + dy,
      factor: pending.factor * factor,
      focus,
      durationMs: Math.max(pending.durationMs, durationMs),
    };
    if (!isBusy) void work();
  }

  async function work(): Promise<void> {
    isBusy = true;
    try {
      while (pending !== NOWHERE && view.current && camera.current) {
        const move = pending;
        pending = NOWHERE;
        const target = await targetOf(move, view.current, size.current);
        const { durationMs } = move;
        if (durationMs > 0) camera.current?.ease({ ...target, durationMs });
        else camera.current?.jump(target);
      }
    } catch {
      // The map went away while it was asked; the next gesture starts afresh.
    }
    pending = NOWHERE;
    isBusy = false;
  }

  return {
    pan: (dx, dy) => add({ dx, dy }),
    fling: (vx, vy) => add({ dx: -vx * FLING_S, dy: -vy * FLING_S, durationMs: FLING_EASE_MS }),
    zoom: (factor, focus, animated = false) =>
      add({ factor, focus, durationMs: animated ? ZOOM_EASE_MS : 0 }),
  };
}

async function targetOf(
  { dx, dy, factor, focus }: Move,
  view: MapViewHandle,
  { width, height }: Size,
): Promise<{ center: LatLon; zoom: number }> {
  const [x, y] = [width / 2, height / 2];
  const [middle, zoom, from, to, fixed] = await Promise.all([
    view.center(),
    view.zoom(),
    view.toMap(x, y),
    view.toMap(x + dx, y + dy),
    focus && view.toMap(...focus),
  ]);
  const panned = pannedCenter(middle, from, to);
  return { center: zoomedCenter(panned, fixed, factor), zoom: zoom + Math.log2(factor) };
}
