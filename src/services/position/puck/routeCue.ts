import type { LatLon } from '../../../nav/geo/frame';
import { shareNearest } from '../../../nav/geo/lines';
import { type Metres, metresFrom, movedBy } from './localMetres';

/** The car may stand before the route's first point. */
const LEAD_IN_M = 300;
const BLOCK = 64;

/** The active route as a line that can say, ten times a second, which way it runs past a place. */
export class RouteCue {
  private readonly points: readonly LatLon[];
  /** South, west, north and east of each block of segments. */
  private readonly boxes: Float64Array;

  constructor(route: readonly LatLon[]) {
    this.points = withLeadIn(route);
    const { points } = this;
    const blocks = Math.max(0, Math.ceil((points.length - 1) / BLOCK));
    this.boxes = new Float64Array(4 * blocks);
    for (let block = 0; block < blocks; block++) {
      let [south, west, north, east] = [90, 180, -90, -180];
      // One point more than segments: each block ends where the next one begins.
      for (const { lat, lon } of points.slice(block * BLOCK, (block + 1) * BLOCK + 1)) {
        south = Math.min(south, lat);
        west = Math.min(west, lon);
        north = Math.max(north, lat);
        east = Math.max(east, lon);
      }
      this.boxes.set([south, west, north, east], 4 * block);
    }
  }

  /** The direction of the nearest stretch within reach. */
  bearingNear(place: LatLon, reachM: number): number | undefined {
    const corner = movedBy(place, [reachM, reachM]);
    const [dLat, dLon] = [corner.lat - place.lat, corner.lon - place.lon];
    const { boxes, points } = this;
    let nearestM = reachM;
    let bearing: number | undefined;
    for (let block = 0; 4 * block < boxes.length; block++) {
      const at = 4 * block;
      if (place.lat < boxes[at] - dLat || place.lat > boxes[at + 2] + dLat) continue;
      if (place.lon < boxes[at + 1] - dLon || place.lon > boxes[at + 3] + dLon) continue;
      const end = Math.min((block + 1) * BLOCK, points.length - 1);
      let to = metresFrom(place, points[block * BLOCK]);
      for (let i = block * BLOCK; i < end; i++) {
        const from = to;
        to = metresFrom(place, points[i + 1]);
        if (from[0] === to[0] && from[1] === to[1]) continue;
        const distanceM = distanceToOrigin(from, to);
        if (distanceM > nearestM || (distanceM === nearestM && bearing !== undefined)) continue;
        nearestM = distanceM;
        bearing = Math.atan2(to[0] - from[0], to[1] - from[1]);
      }
    }
    return bearing;
  }
}

function withLeadIn(route: readonly LatLon[]): readonly LatLon[] {
  const [first, second] = route;
  if (!second) return route;
  const [east, north] = metresFrom(first, second);
  const lengthM = Math.hypot(east, north);
  if (lengthM === 0) return route;
  const back = -LEAD_IN_M / lengthM;
  return [movedBy(first, [back * east, back * north]), ...route];
}

function distanceToOrigin([e, n]: Metres, to: Metres): number {
  const [de, dn] = [to[0] - e, to[1] - n];
  const t = shareNearest(e, n, de, dn);
  return Math.hypot(e + t * de, n + t * dn);
}
