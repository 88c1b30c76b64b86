import { RAD_PER_DEG } from '../../nav/geo/angle';
import { DEGREE_M, type LatLon } from '../../nav/geo/frame';
import type { Box } from '../../nav/search/stops';
import type { RoadSide } from './maneuver';
import { MeasuredLine } from './measuredLine';
import type { RoutePlan } from './routePlan';
import { sideOf } from './search/tripPlan';

const CELL_M = 500;

export interface RoutePoint {
  /** Metres along the plan. */
  alongM: number;
  /** Metres beside the route. */
  offM: number;
  side: RoadSide | null;
}

/** The line of a plan with a grid over it, so that places beside a long route are found on it at once. */
export class RouteLine {
  private readonly line: MeasuredLine;
  private readonly origin: LatLon;
  private readonly eastM: number;
  /** The segments whose box touches a cell; segment i begins at point i. */
  private readonly cells = new Map<string, number[]>();

  constructor(readonly plan: RoutePlan) {
    this.line = new MeasuredLine(plan);
    const { points } = this.line;
    this.origin = points[0] ?? { lat: 0, lon: 0 };
    this.eastM = eastScale(this.origin.lat);
    for (let i = 0; i + 1 < points.length; i++) this.addToGrid(i);
  }

  private addToGrid(segment: number): void {
    const [[ax, ay], [bx, by]] = [segment, segment + 1].map(i => this.cellOf(this.line.points[i]));
    for (let x = Math.min(ax, bx); x <= Math.max(ax, bx); x++) {
      for (let y = Math.min(ay, by); y <= Math.max(ay, by); y++) {
        const segments = this.cells.get(`${x},${y}`);
        if (segments) segments.push(segment);
        else this.cells.set(`${x},${y}`, [segment]);
      }
    }
  }

  private cellOf({ lat, lon }: LatLon): [x: number, y: number] {
    const { origin, eastM } = this;
    return [
      Math.floor(((lon - origin.lon) * eastM) / CELL_M),
      Math.floor(((lat - origin.lat) * DEGREE_M) / CELL_M),
    ];
  }

  get lengthM(): number {
    return this.plan.lengthM;
  }

  /** The place at a distance along the plan and the way the route runs there. */
  at(alongM: number): { point: LatLon; headingRad: number } {
    const { line } = this;
    const lineM = alongM * line.scale;
    const i = Math.max(0, Math.min(line.indexAt(lineM), line.points.length - 2));
    const [a, b = a] = line.points.slice(i, i + 2);
    const east = (b.lon - a.lon) * Math.cos(a.lat * RAD_PER_DEG);
    return { point: line.pointAt(lineM), headingRad: Math.atan2(east, b.lat - a.lat) };
  }

  /**
   * The nearest point of the route within the corridor and not before `fromM`. With `ahead`, a place that the car at
   * `fromM` has already passed gives nothing, instead of the point where the car is.
   */
  project(
    point: LatLon,
    fromM: number,
    corridorM: number,
    { ahead = false }: { ahead?: boolean } = {},
  ): RoutePoint | null {
    const { points, cum, scale } = this.line;
    const startM = fromM * scale;
    const scanM = ahead ? startM - 2 * corridorM : startM;
    const eastM = eastScale(point.lat);
    let best = { offM: Number.POSITIVE_INFINITY, lineM: 0, segment: 0, isBeforeLine: false };
    for (const i of this.segmentsNear(point, 1.5 * corridorM)) {
      if (cum[i + 1] < scanM) continue;
      const e = (points[i].lon - point.lon) * eastM;
      const n = (points[i].lat - point.lat) * DEGREE_M;
      const de = (points[i + 1].lon - points[i].lon) * eastM;
      const dn = (points[i + 1].lat - points[i].lat) * DEGREE_M;
      const lengthM = cum[i + 1] - cum[i];
      const square = de * de + dn * dn;
      const foot = square > 0 ? -(e * de + n * dn) / square : 0;
      const firstFoot = lengthM > 0 ? Math.max(0, (scanM - cum[i]) / lengthM) : 0;
      const t = Math.min(1, Math.max(firstFoot, foot));
      const offM = Math.hypot(e + t * de, n + t * dn);
      if (offM <= corridorM && offM < best.offM) {
        best = { offM, lineM: cum[i] + t * lengthM, segment: i, isBeforeLine: i === 0 && foot < 0 };
      }
    }
    if (best.offM === Number.POSITIVE_INFINITY) return null;
    if (ahead && (best.lineM < startM || best.isBeforeLine)) return null;
    const side = sideOf(points[best.segment], points[best.segment + 1], point);
    return { alongM: best.lineM / scale, offM: best.offM, side };
  }

  /** Segments near a point, in the order of the route. */
  private segmentsNear(point: LatLon, radiusM: number): number[] {
    const [x, y] = this.cellOf(point);
    const reach = Math.ceil(radiusM / CELL_M);
    const near = new Set<number>();
    for (let i = x - reach; i <= x + reach; i++) {
      for (let j = y - reach; j <= y + reach; j++) {
        for (const segment of this.cells.get(`${i},${j}`) ?? []) near.add(segment);
      }
    }
    return [...near].sort((a, b) => a - b);
  }

  /** The box round the stretch between two distances along the plan. */
  box(fromM: number, toM: number, marginM: number): Box {
    const { points, cum, scale } = this.line;
    const ends = [this.at(fromM).point, this.at(toM).point];
    const box = {
      south: Math.min(ends[0].lat, ends[1].lat),
      north: Math.max(ends[0].lat, ends[1].lat),
      west: Math.min(ends[0].lon, ends[1].lon),
      east: Math.max(ends[0].lon, ends[1].lon),
    };
    for (let i = this.line.indexAt(fromM * scale); i < points.length && cum[i] < toM * scale; i++) {
      if (cum[i] <= fromM * scale) continue;
      box.south = Math.min(box.south, points[i].lat);
      box.north = Math.max(box.north, points[i].lat);
      box.west = Math.min(box.west, points[i].lon);
      box.east = Math.max(box.east, points[i].lon);
    }
    return grown(box, marginM);
  }
}

export function grown({ south, west, north, east }: Box, marginM: number): Box {
  const up = marginM / DEGREE_M;
  const aside = marginM / eastScale((south + north) / 2);
  return { south: south - up, north: north + up, west: west - aside, east: east + aside };
}

/** Metres of a degree of longitude. */
function eastScale(lat: number): number {
  return DEGREE_M * Math.cos(lat * RAD_PER_DEG);
}
