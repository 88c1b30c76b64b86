import { atan2 } from '../../../nav/geo/portableMath';
import { closestPoint } from '../../../nav/mapmatch/graph/edge';
import type { RoadLine } from '../../../nav/mapmatch/graph/graphRecords';

export type Point = readonly [east: number, north: number];

/** The line of a route in frame metres, without stretches of no length. */
export interface RouteLine extends RoadLine {
  readonly xy: Float64Array;
  readonly cum: Float64Array;
}

export function lineThrough(points: readonly Point[]): RouteLine {
  const apart = points.filter(([e, n], i) => i === 0 || e !== points[i - 1][0] || n !== points[i - 1][1]);
  const xy = Float64Array.from(apart.flat());
  const cum = new Float64Array(apart.length);
  for (let i = 1; i < cum.length; i++) {
    const de = xy[2 * i] - xy[2 * i - 2];
    const dn = xy[2 * i + 1] - xy[2 * i - 1];
    cum[i] = cum[i - 1] + Math.sqrt(de * de + dn * dn);
  }
  return { xy, cum };
}

export function lengthOf({ cum }: RouteLine): number {
  return cum[cum.length - 1];
}

export interface NearestOnLine {
  alongM: number;
  headingRad: number;
}

/** The point of the line nearest to (e, n), if there is one within `maxM`. */
export function nearestOnLine(line: RouteLine, e: number, n: number, maxM: number): NearestOnLine | null {
  const { distanceM, alongM, headingRad } = closestPoint(line, e, n);
  return distanceM <= maxM ? { alongM, headingRad } : null;
}

/** The piece of the line between two distances along it. */
export function cutLine(line: RouteLine, fromM: number, toM: number): Point[] {
  const { xy, cum } = line;
  const inner: Point[] = [];
  for (let i = 0; i < cum.length; i++) {
    if (cum[i] > fromM && cum[i] < toM) inner.push([xy[2 * i], xy[2 * i + 1]]);
  }
  const { e, n } = placesAlong(line, [fromM, toM]);
  return [[e[0], n[0]], ...inner, [e[1], n[1]]];
}

/** Places along a line, as columns. */
export interface PlacesAlong {
  e: Float64Array;
  n: Float64Array;
  headingRad: Float64Array;
}

const cellsOfLine = new WeakMap<RouteLine, { cellM: number; places: PlacesAlong }>();

/** A place every `cellM` from the beginning of the line to its end. Kept, since each trusted fix asks anew. */
export function cellsAlong(line: RouteLine, cellM: number): PlacesAlong {
  const known = cellsOfLine.get(line);
  if (known?.cellM === cellM) return known.places;
  const count = Math.max(1, Math.ceil(lengthOf(line) / cellM) + 1);
  const places = placesAlong(
    line,
    Float64Array.from({ length: count }, (_, i) => i * cellM),
  );
  cellsOfLine.set(line, { cellM, places });
  return places;
}

/** The places at distances along the line, which must not decrease. */
export function placesAlong({ xy, cum }: RouteLine, distancesM: ArrayLike<number>): PlacesAlong {
  const count = distancesM.length;
  const places = {
    e: new Float64Array(count),
    n: new Float64Array(count),
    headingRad: new Float64Array(count),
  };
  const last = cum.length - 2;
  for (let k = 0, i = 0; k < count; k++) {
    const at = Math.min(distancesM[k], cum[last + 1]);
    while (i < last && cum[i + 1] <= at) i++;
    const [de, dn] = [xy[2 * i + 2] - xy[2 * i], xy[2 * i + 3] - xy[2 * i + 1]];
    const share = Math.max(0, at - cum[i]) / (cum[i + 1] - cum[i]);
    places.e[k] = xy[2 * i] + share * de;
    places.n[k] = xy[2 * i + 1] + share * dn;
    places.headingRad[k] = atan2(de, dn);
  }
  return places;
}
