import { latitudeAt, mercatorY } from './mercator';
import { between, turnDeg } from './puckMotion';
import type { LatLon, Tracking } from './types';

/** A camera that looks at a place; the anchor says where in the view that place lies, 0 to 1. */
export interface Look extends LatLon {
  zoom: number;
  pitch: number;
  bearing: number;
  anchor: { x: number; y: number };
}

const DEFAULT_MOVE_MS = 300;
/** The map turns after the car in about this time, so that a nervous heading doesn't shake it. */
const BEARING_SETTLES_MS = 220;

/** How the camera gets to the puck and stays with it. */
export interface Follow {
  tracking: Tracking;
  from: Look;
  startMs: number;
  lastMs: number;
}

export function startFollow(tracking: Tracking, from: Look, nowMs: number): Follow {
  return { tracking, from, startMs: nowMs, lastMs: nowMs };
}

export function hasArrived({ tracking, startMs }: Follow, nowMs: number): boolean {
  return nowMs >= startMs + (tracking.durationMs ?? DEFAULT_MOVE_MS);
}

/** The camera of this frame: on the way to the puck at first, exactly on it afterwards. */
export function followLook(
  follow: Follow,
  puck: LatLon & { courseDeg: number | null },
  now: { look: Look; anchor: { x: number; y: number }; ms: number },
): Look {
  const { tracking, from } = follow;
  const way = hasArrived(follow, now.ms)
    ? 1
    : ease((now.ms - follow.startMs) / (tracking.durationMs ?? DEFAULT_MOVE_MS));
  const toZoom = tracking.zoom ?? from.zoom;
  const placeWay = wayOfPlace(way, toZoom - from.zoom);
  const toBearing = tracking.mode === 'course' ? puck.courseDeg : (tracking.bearing ?? null);
  const settled = 1 - Math.exp((follow.lastMs - now.ms) / BEARING_SETTLES_MS);
  return {
    lat: latitudeAt(between(mercatorY(from.lat), mercatorY(puck.lat), placeWay)),
    lon: between(from.lon, puck.lon, placeWay),
    zoom: between(from.zoom, toZoom, way),
    pitch: between(from.pitch, tracking.pitch ?? from.pitch, way),
    bearing: toBearing === null ? now.look.bearing : turned(now.look.bearing, toBearing, settled),
    anchor: {
      x: between(from.anchor.x, now.anchor.x, way),
      y: between(from.anchor.y, now.anchor.y, way),
    },
  };
}

/** Whether the map still turns towards the direction it is to show. */
export function isTurning({ tracking }: Follow, bearing: number, courseDeg: number | null): boolean {
  const to = tracking.mode === 'course' ? courseDeg : (tracking.bearing ?? null);
  return to !== null && bearing !== to && Math.abs(turnDeg(bearing, to)) > 0.05;
}

/** Whether nobody could see a difference: of a millimetre, say. The last step of a turn is larger than the one allowed here. */
export function isSameLook(a: Look, b: Look): boolean {
  const isNear = (one: number, other: number, least: number) => Math.abs(one - other) < least;
  return (
    isNear(a.lat, b.lat, 1e-8) &&
    isNear(a.lon, b.lon, 1e-8) &&
    isNear(a.zoom, b.zoom, 1e-4) &&
    isNear(a.pitch, b.pitch, 1e-3) &&
    isNear(turnDeg(a.bearing, b.bearing), 0, 1e-3) &&
    isNear(a.anchor.x, b.anchor.x, 1e-5) &&
    isNear(a.anchor.y, b.anchor.y, 1e-5)
  );
}

function turned(from: number, to: number, settled: number): number {
  const turn = turnDeg(from, to);
  return Math.abs(turn) < 0.05 ? to : from + turn * settled;
}

const ease = (way: number) => way * way * (3 - 2 * way);

/**
 * How far the place has moved when the zoom has moved by `way`. While the map grows, a steady pace over the
 * ground would rush over the screen at the end.
 */
function wayOfPlace(way: number, zoomChange: number): number {
  const growth = 2 ** Math.max(-1, Math.min(1, zoomChange));
  return Math.min(1, way * growth ** (1 - way));
}
