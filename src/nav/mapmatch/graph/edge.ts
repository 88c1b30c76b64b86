import type { LocalFrame } from '../../geo/frame';
import { atan2 } from '../../geo/portableMath';
import { COORD_SCALE } from './graphFormat';
import type { NearestPoint, RoadEdge, RoadLine } from './graphRecords';

interface EdgeGeometry {
  lonLat: Float64Array;
  xy: Float64Array;
  cum: Float64Array;
}

/** What is read from an edge's record at once, and where its line lies. */
export interface EdgeFields {
  id: number;
  wayId: number;
  from: number;
  to: number;
  lengthM: number;
  cls: number;
  oneway: number;
  flags: number;
  maxspeedKph: number;
  /** All vertices of the tile: longitude, latitude, … as stored. */
  vertices: Int32Array;
  firstVertex: number;
  vertexCount: number;
}

/**
 * An edge of the road-graph file. Its line stays in the tile's bytes until somebody uses it; the edge then
 * lets go of the tile. It belongs to the frame it was made in for good.
 */
export class TileEdge implements RoadEdge {
  readonly id: number;
  readonly wayId: number;
  readonly from: number;
  readonly to: number;
  readonly lengthM: number;
  readonly cls: number;
  readonly oneway: number;
  readonly flags: number;
  readonly maxspeedKph: number;
  startHeadingRad?: number = undefined;
  endHeadingRad?: number = undefined;
  lengthInFrameM?: number = undefined;
  private geometry: EdgeGeometry | null = null;
  private vertices: Int32Array | null;
  private readonly firstVertex: number;
  private readonly vertexCount: number;

  constructor(
    fields: EdgeFields,
    private readonly frame: LocalFrame,
  ) {
    this.id = fields.id;
    this.wayId = fields.wayId;
    this.from = fields.from;
    this.to = fields.to;
    this.lengthM = fields.lengthM;
    this.cls = fields.cls;
    this.oneway = fields.oneway;
    this.flags = fields.flags;
    this.maxspeedKph = fields.maxspeedKph;
    this.vertices = fields.vertices;
    this.firstVertex = fields.firstVertex;
    this.vertexCount = fields.vertexCount;
  }

  get lonLat(): Float64Array {
    return (this.geometry ?? this.decoded()).lonLat;
  }

  get xy(): Float64Array {
    return (this.geometry ?? this.decoded()).xy;
  }

  get cum(): Float64Array {
    return (this.geometry ?? this.decoded()).cum;
  }

  decoded(): EdgeGeometry {
    if (this.geometry) return this.geometry;
    const lonLat = new Float64Array(2 * this.vertexCount);
    const at = 2 * this.firstVertex;
    for (let i = 0; i < lonLat.length; i++) lonLat[i] = this.vertices![at + i] * COORD_SCALE;
    const xy = new Float64Array(lonLat.length);
    this.frame.toEnuArray(lonLat, xy);
    const cum = new Float64Array(this.vertexCount);
    for (let i = 1; i < cum.length; i++) {
      const de = xy[2 * i] - xy[2 * i - 2];
      const dn = xy[2 * i + 1] - xy[2 * i - 1];
      cum[i] = cum[i - 1] + Math.sqrt(de * de + dn * dn);
    }
    this.vertices = null;
    this.geometry = { lonLat, xy, cum };
    return this.geometry;
  }

  frameLengthM(): number {
    if (this.lengthInFrameM === undefined) this.scan();
    return this.lengthInFrameM!;
  }

  headings(): void {
    if (this.startHeadingRad === undefined || this.endHeadingRad === undefined) this.scan();
  }

  /**
   * Measures the edge without decoding its line: routing asks thousands of edges for length and headings
   * only. The sums run exactly as in `decoded`, so the answer never depends on which came first.
   */
  scan(): void {
    const { frame, vertices, geometry } = this;
    const at = 2 * this.firstVertex;
    let length = 0;
    let start = 0;
    let end = 0;
    let e = 0;
    let n = 0;
    for (let i = 0; i < this.vertexCount; i++) {
      const east = geometry ? geometry.xy[2 * i] : frame.east(vertices![at + 2 * i] * COORD_SCALE);
      const north = geometry ? geometry.xy[2 * i + 1] : frame.north(vertices![at + 2 * i + 1] * COORD_SCALE);
      if (i > 0) {
        const de = east - e;
        const dn = north - n;
        const grown = length + Math.sqrt(de * de + dn * dn);
        if (grown > length) {
          end = atan2(de, dn);
          if (length === 0) start = end;
        }
        length = grown;
      }
      e = east;
      n = north;
    }
    this.lengthInFrameM = length;
    this.startHeadingRad ??= start;
    this.endHeadingRad ??= end;
  }
}

/** Heading of the first stretch of the line that has a length, in the drawn direction; 0 without any. */
export function startHeading(edge: RoadLine): number {
  if (edge.startHeadingRad !== undefined) return edge.startHeadingRad;
  if (edge instanceof TileEdge) edge.headings();
  else edge.startHeadingRad = firstHeading(edge, 0, 1);
  return edge.startHeadingRad!;
}

/** Heading of the last stretch of the line that has a length, in the drawn direction; 0 without any. */
export function endHeading(edge: RoadLine): number {
  if (edge.endHeadingRad !== undefined) return edge.endHeadingRad;
  if (edge instanceof TileEdge) edge.headings();
  else edge.endHeadingRad = firstHeading(edge, edge.cum.length - 2, -1);
  return edge.endHeadingRad!;
}

function firstHeading({ xy, cum }: RoadLine, from: number, step: 1 | -1): number {
  for (let i = from; i >= 0 && i + 1 < cum.length; i += step) {
    if (cum[i + 1] > cum[i]) return segmentHeading(xy, i);
  }
  return 0;
}

function segmentHeading(xy: ArrayLike<number>, i: number): number {
  return atan2(xy[2 * i + 2] - xy[2 * i], xy[2 * i + 3] - xy[2 * i + 1]);
}

/** Length of the line in the plane of its frame. */
export function geometryLength(edge: RoadLine): number {
  return edge instanceof TileEdge ? edge.frameLengthM() : edge.cum[edge.cum.length - 1];
}

/** The point of the line nearest to (e, n); of equally near ones the first. */
export function closestPoint<Edge extends RoadLine>(edge: Edge, e: number, n: number): NearestPoint<Edge> {
  const { xy, cum } = edge;
  let best = Number.POSITIVE_INFINITY;
  let alongM = 0;
  let atE = xy[0];
  let atN = xy[1];
  // Stretches of no length have no heading: a point on one takes that of the nearest point before it.
  let headingFrom = -1;
  for (let i = 0; i + 1 < cum.length; i++) {
    const ax = xy[2 * i];
    const ay = xy[2 * i + 1];
    const dx = xy[2 * i + 2] - ax;
    const dy = xy[2 * i + 3] - ay;
    const squared = dx * dx + dy * dy;
    const t = squared > 0 ? Math.min(1, Math.max(0, ((e - ax) * dx + (n - ay) * dy) / squared)) : 0;
    const qx = ax + t * dx;
    const qy = ay + t * dy;
    const away = (e - qx) * (e - qx) + (n - qy) * (n - qy);
    if (away < best) {
      best = away;
      alongM = cum[i] + t * Math.sqrt(squared);
      atE = qx;
      atN = qy;
      if (squared > 0) headingFrom = i;
    }
  }
  const headingRad = headingFrom < 0 ? startHeading(edge) : segmentHeading(xy, headingFrom);
  return { edge, distanceM: Math.sqrt(best), alongM, e: atE, n: atN, headingRad };
}
