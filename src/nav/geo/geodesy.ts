import type { Feature, Polygon } from 'geojson';
import { RAD_PER_DEG } from './angle';
import { EARTH_RADIUS_M, type LatLon } from './frame';
import { asin, atan2, cos, sin } from './portableMath';

/** Great-circle distance in metres. */
export function haversineM(a: LatLon, b: LatLon): number {
  const halfLat = sin(((b.lat - a.lat) * RAD_PER_DEG) / 2);
  const halfLon = sin(((b.lon - a.lon) * RAD_PER_DEG) / 2);
  const h = halfLat * halfLat + cos(a.lat * RAD_PER_DEG) * cos(b.lat * RAD_PER_DEG) * halfLon * halfLon;
  return 2 * EARTH_RADIUS_M * asin(Math.sqrt(h));
}

/** Bearing at `a` of the great circle to `b`: clockwise from north, in (−π, π]. */
export function bearingRad(a: LatLon, b: LatLon): number {
  const latA = a.lat * RAD_PER_DEG;
  const latB = b.lat * RAD_PER_DEG;
  const dLon = (b.lon - a.lon) * RAD_PER_DEG;
  return atan2(sin(dLon) * cos(latB), cos(latA) * sin(latB) - sin(latA) * cos(latB) * cos(dLon));
}

/** The place reached after `distanceM` along the great circle that leaves `p` at `bearing` radians. */
export function destinationAtBearing(p: LatLon, bearing: number, distanceM: number): LatLon {
  const angle = distanceM / EARTH_RADIUS_M;
  const lat = p.lat * RAD_PER_DEG;
  const sinLat2 = sin(lat) * cos(angle) + cos(lat) * sin(angle) * cos(bearing);
  const lon2 =
    p.lon * RAD_PER_DEG + atan2(sin(bearing) * sin(angle) * cos(lat), cos(angle) - sin(lat) * sinLat2);
  return { lat: asin(sinLat2) / RAD_PER_DEG, lon: lon2 / RAD_PER_DEG };
}

/** A circle on the ground as a GeoJSON polygon of at least eight sides. */
export function circlePolygon(centre: LatLon, radiusM: number, segments = 48): Feature<Polygon> {
  const sides = Math.max(8, Math.floor(segments));
  const ring = Array.from({ length: sides + 1 }, (_, i) => {
    const p = destinationAtBearing(centre, (i / sides) * 2 * Math.PI, radiusM);
    return [p.lon, p.lat];
  });
  return { type: 'Feature', properties: {}, geometry: { type: 'Polygon', coordinates: [ring] } };
}
