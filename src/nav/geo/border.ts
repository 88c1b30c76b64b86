import type { LatLon } from './frame';
import border from './ukraine-border.json';

/**
 * The outline of Ukraine: closed rings of lon, lat, lon, lat, … in degrees. It keeps two kilometres outside the
 * land border and runs offshore along the coasts, so that no road and no harbour lies beyond it.
 */
export const UKRAINE_BORDER: readonly (readonly number[])[] = border.rings;

interface BoundedRing {
  ring: readonly number[];
  minLon: number;
  maxLon: number;
  minLat: number;
  maxLat: number;
}

const RINGS = UKRAINE_BORDER.map(withBounds);

/** A place on a ring inside another ring is inside as well: rings add land, none cuts a hole. */
export function insideUkraine(p: LatLon): boolean {
  return RINGS.some(ring => insideRing(ring, p));
}

function withBounds(ring: readonly number[]): BoundedRing {
  const lons = ring.filter((_, i) => i % 2 === 0);
  const lats = ring.filter((_, i) => i % 2 === 1);
  return {
    ring,
    minLon: Math.min(...lons),
    maxLon: Math.max(...lons),
    minLat: Math.min(...lats),
    maxLat: Math.max(...lats),
  };
}

function insideRing({ ring, minLon, maxLon, minLat, maxLat }: BoundedRing, { lat, lon }: LatLon): boolean {
  if (lon < minLon || lon > maxLon || lat < minLat || lat > maxLat) return false;
  let inside = false;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const latI = ring[i + 1];
    const latJ = ring[j + 1];
    if (latI > lat === latJ > lat) continue;
    const crossingLon = ((ring[j] - ring[i]) * (lat - latI)) / (latJ - latI) + ring[i];
    if (lon < crossingLon) inside = !inside;
  }
  return inside;
}
