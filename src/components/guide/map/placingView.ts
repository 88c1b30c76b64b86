import type { Point } from './drawing';

/** What of the map a frame shows before anybody moves it. */
export const PLACING_FRAME = { w: 358, h: 430 };
/** All that is drawn, and that the map can be moved over. */
export const PLACING_MAP = { x: -150, y: -150, w: 660, h: 730 };

/** This near to the car the pin counts as on it. */
export const SNAP_UNITS = 28;
const HEADING_TOLERANCE_DEG = 40;

/** The drawing in its frame. A pan is the way that a finger has moved the map, in points. */
export interface PlacingView {
  /** Points per unit. */
  scale: number;
  /** Height of the frame, in units. */
  height: number;
  /** The first row of the map that the frame shows. */
  top: number;
}

/** The point of the map under the frame's middle. */
export function centreAt(pan: Point, { scale, height, top }: PlacingView): Point {
  return { x: PLACING_FRAME.w / 2 - pan.x / scale, y: height / 2 + top - pan.y / scale };
}

/** The pan that brings a point under the frame's middle. */
export function panTo(point: Point, { scale, height, top }: PlacingView): Point {
  return { x: (PLACING_FRAME.w / 2 - point.x) * scale, y: (height / 2 + top - point.y) * scale };
}

export function isOnCar(pan: Point, car: Point, view: PlacingView): boolean {
  const { x, y } = centreAt(pan, view);
  return Math.hypot(x - car.x, y - car.y) <= SNAP_UNITS;
}

/** Where the map comes to rest: exactly on the car if the pin is nearly there, and never past its edges. */
export function restingPan(pan: Point, car: Point, view: PlacingView): Point {
  if (isOnCar(pan, car, view)) return panTo(car, view);
  const { scale, height, top } = view;
  const { x, y, w, h } = PLACING_MAP;
  const within = (value: number, low: number, high: number) =>
    Math.min(high * scale, Math.max(low * scale, value));
  return {
    x: within(pan.x, PLACING_FRAME.w - x - w, -x),
    y: within(pan.y, height + top - y - h, top - y),
  };
}

/** The car of every placing lesson faces up. */
export function facesUp(headingDeg: number | null): boolean {
  return headingDeg !== null && Math.abs(headingDeg) <= HEADING_TOLERANCE_DEG;
}
