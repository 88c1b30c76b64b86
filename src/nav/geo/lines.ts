import { rad } from './angle';
import type { LatLon } from './frame';

/** Points of longitude and latitude, as in GeoJSON. */
export type Line = readonly (readonly number[])[];

/** Whether a point lies inside a ring. */
export function inRing([x, y]: readonly number[], ring: Line): boolean {
  let inside = false;
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
    const [xi, yi] = ring[i];
    const [xj, yj] = ring[j];
    if (yi > y !== yj > y && x < ((xj - xi) * (y - yi)) / (yj - yi) + xi) inside = !inside;
  }
  return inside;
}

/** Where the stretch from (x, y) on by (dx, dy) passes nearest to the origin: 0 at its beginning, 1 at its end. */
export function shareNearest(x: number, y: number, dx: number, dy: number): number {
  const square = dx * dx + dy * dy;
  return square > 0 ? Math.min(1, Math.max(0, -(x * dx + y * dy) / square)) : 0;
}

/** In degrees of latitude, as if the earth were flat around the point: good for some kilometres. */
export function distanceToLine(line: Line, { lat, lon }: LatLon): number {
  const lonScale = Math.cos(rad(lat));
  let nearest = Number.POSITIVE_INFINITY;
  for (let i = 1; i < line.length; i++) {
    const [aLon, aLat] = line[i - 1];
    const [bLon, bLat] = line[i];
    const x = (aLon - lon) * lonScale;
    const y = aLat - lat;
    const dx = (bLon - aLon) * lonScale;
    const dy = bLat - aLat;
    const t = shareNearest(x, y, dx, dy);
    nearest = Math.min(nearest, Math.hypot(x + t * dx, y + t * dy));
  }
  return nearest;
}
