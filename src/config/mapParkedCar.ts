import type { FeatureCollection, Point } from 'geojson';
import { deg } from '../nav/geo/angle';
import type { LatLon } from '../nav/geo/frame';
import { bearingRad, haversineM } from '../nav/geo/geodesy';
import { pointFeatures } from './mapFeatures';
import { MAP_CAR, PUCK_OUTER } from './mapGlyphs';
import { metresPerPoint } from './mapScale';

/** A car on the map, turned as it stands. */
export interface CarPose extends LatLon {
  headingRad: number;
}

/** A picture may be drawn this much larger than it is before a larger one takes its place. */
const STRETCH = 1.15;

/** The car's ring and edge, in glyph units. */
const CAR_RIM = 0.65;
/** Once the dot has gone into the car, it comes out again only this many points further off. */
const HOLD_PT = 8;

/** Points per glyph unit. */
export function carScale(lat: number, zoom: number): number {
  const { size, growth, atZoom, minSize, minLengthM, footprint } = MAP_CAR;
  const grown = size * 2 ** (growth * (zoom - atZoom));
  return Math.max(minSize, grown, minLengthM / (footprint.h * metresPerPoint(lat, zoom)));
}

/** Which picture of the car stays sharp at an icon size, and the icon size at which it is as large. */
export function carImage(size: number, pixelRatio: number): { suffix: string; size: number } {
  if (size <= STRETCH) return { suffix: '', size };
  const times = MAP_CAR.near.find(n => size * pixelRatio <= n * STRETCH) ?? MAP_CAR.near.at(-1)!;
  return { suffix: `-x${times}`, size: size / times };
}

export function carFeatures(
  car: CarPose,
  zoom: number,
  pixelRatio: number,
): FeatureCollection<Point, { deg: number; image: string; size: number }> {
  const { suffix, size } = carImage(carScale(car.lat, zoom) / MAP_CAR.size, pixelRatio);
  return pointFeatures([car], ({ headingRad }) => ({
    deg: deg(headingRad),
    image: suffix,
    size,
  }));
}

export interface DotOnCar {
  zoom: number;
  /** The answer before. */
  wasOn: boolean;
}

/** Whether the position's dot lies on the standing car, where it would hide it. */
export function dotOnCar(position: LatLon, car: CarPose, { zoom, wasOn }: DotOnCar): boolean {
  const scale = carScale(car.lat, zoom);
  const distance = haversineM(car, position) / metresPerPoint(car.lat, zoom);
  const angle = bearingRad(car, position) - car.headingRad;
  const beyond = (offset: number, side: number) =>
    Math.max(0, Math.abs(distance * offset) - (side / 2 + CAR_RIM) * scale);
  const { w, h } = MAP_CAR.footprint;
  return (
    Math.hypot(beyond(Math.sin(angle), w), beyond(Math.cos(angle), h)) <= PUCK_OUTER + (wasOn ? HOLD_PT : 0)
  );
}
