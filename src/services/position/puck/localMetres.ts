/*
 * Converts between latitude/longitude and metres on a flat plane, with longitude scaled at the
 * origin's latitude, so movedBy undoes metresFrom for the same origin.
 */
import { RAD_PER_DEG } from '../../../nav/geo/angle';
import type { LatLon } from '../../../nav/geo/frame';

const M_PER_DEG = 111_320;

/** East and north metres, good for the few hundred metres around a dot. */
export type Metres = [east: number, north: number];

export function metresFrom(origin: LatLon, { lat, lon }: LatLon): Metres {
  return [(lon - origin.lon) * lonScale(origin.lat), (lat - origin.lat) * M_PER_DEG];
}

export function movedBy(origin: LatLon, [east, north]: Metres): LatLon {
  return { lat: origin.lat + north / M_PER_DEG, lon: origin.lon + east / lonScale(origin.lat) };
}

export function ahead(headingRad: number, distanceM: number): Metres {
  // Headings run clockwise from north, hence the sine for east: π/2 points due east.
  return [distanceM * Math.sin(headingRad), distanceM * Math.cos(headingRad)];
}

const lonScale = (lat: number) => M_PER_DEG * Math.cos(lat * RAD_PER_DEG);
