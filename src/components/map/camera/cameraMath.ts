import type { LatLon } from '../../../nav/geo/frame';
import type { Insets } from '../../../platform/display';
import type { Bounds } from '../../../platform/map';
import { latitudeAt, mercatorY, WORLD_PT } from '../../../platform/map/mercator';

/** How far the driver may shift the zooms at which the camera follows. */
export const FOLLOW_ZOOM_SHIFT = { min: -4, max: 2 };
/** Points that stay free around what is framed, where nothing says what covers the map. */
export const FRAME_PADDING: Insets = { top: 300, bottom: 260, left: 60, right: 60 };
/** Of its width and height, so much of a view stays for what is framed. */
export const FRAME_KEEPS = 0.4;
/** In place of `FRAME_KEEPS` between cards that really are there: behind them nothing would be seen. */
export const FRAME_KEEPS_BETWEEN = 0.1;
export const FRAME_MAX_ZOOM = 18;
/** A flung map goes as far as the finger would at its speed in this time. */
export const FLING_S = 0.3;
/** A flung map slows down to rest over this time. */
export const FLING_EASE_MS = 600;

export interface Size {
  width: number;
  height: number;
}

/** The camera from which a box just fits between the paddings, which the move itself gets too. */
export function framedCamera(
  [west, south, east, north]: Bounds,
  { top, bottom, left, right }: Insets,
  { width, height }: Size,
): { center: LatLon; zoom: number } {
  const widthShare = (east - west) / 360;
  const heightShare = (mercatorY(north) - mercatorY(south)) / (2 * Math.PI);
  const across = widthShare > 0 ? (width - left - right) / widthShare : Number.POSITIVE_INFINITY;
  const upward = heightShare > 0 ? (height - top - bottom) / heightShare : Number.POSITIVE_INFINITY;
  const zoom = Math.log2(Math.max(0, Math.min(across, upward)) / WORLD_PT);
  return {
    center: { lat: latitudeAt((mercatorY(south) + mercatorY(north)) / 2), lon: (west + east) / 2 },
    zoom: Math.min(FRAME_MAX_ZOOM, Math.max(0, zoom)),
  };
}

export function boundsOf(places: Iterable<LatLon>): Bounds {
  const bounds: Bounds = [180, 90, -180, -90];
  for (const { lat, lon } of places) {
    bounds[0] = Math.min(bounds[0], lon);
    bounds[1] = Math.min(bounds[1], lat);
    bounds[2] = Math.max(bounds[2], lon);
    bounds[3] = Math.max(bounds[3], lat);
  }
  return bounds;
}

/** The padding, made smaller where it would leave too little of the view. */
export function fittedPadding(
  { top, bottom, left, right }: Insets,
  { width, height }: Size,
  keeps = FRAME_KEEPS,
): Insets {
  const across = shrinkage(left + right, width, keeps);
  const upward = shrinkage(top + bottom, height, keeps);
  return { top: top * upward, bottom: bottom * upward, left: left * across, right: right * across };
}

function shrinkage(padding: number, size: number, keeps: number): number {
  const most = (1 - keeps) * size;
  return size > 0 && padding > most ? most / padding : 1;
}

/** The centre after the map was pushed so that what was at `to` is at `from`. */
export function pannedCenter(center: LatLon, from: LatLon, to: LatLon): LatLon {
  return {
    lat: latitudeAt(mercatorY(center.lat) + mercatorY(to.lat) - mercatorY(from.lat)),
    lon: center.lon + to.lon - from.lon,
  };
}

/** The centre after zooming by a factor about a place, which stays where it is on the screen. */
export function zoomedCenter(center: LatLon, focus: LatLon | null, factor: number): LatLon {
  if (!focus || !(factor > 0)) return center;
  const y = mercatorY(focus.lat);
  return {
    lat: latitudeAt(y + (mercatorY(center.lat) - y) / factor),
    lon: focus.lon + (center.lon - focus.lon) / factor,
  };
}

export function shiftedFollowZoom(shift: number, delta: number): number {
  return Math.min(FOLLOW_ZOOM_SHIFT.max, Math.max(FOLLOW_ZOOM_SHIFT.min, shift + delta));
}
