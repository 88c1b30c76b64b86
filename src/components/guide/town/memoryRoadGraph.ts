/*
 * Builds a road graph in memory from ways given as lists of points, and answers the questions of
 * map matching and route search about it. The constructor cuts ways into edges at the points they
 * share and joins the edges through common nodes. Each edge keeps its line both in degrees and in
 * the frame's metres, and each node lists the edge ends that touch it, from which the exits of a
 * junction are worked out. Ids are positions in the two lists, so entries must not be moved or
 * removed.
 */
import { wrapAngle } from '../../../nav/geo/angle';
import type { LatLon, LocalFrame } from '../../../nav/geo/frame';
import { closestPoint, endHeading, startHeading } from '../../../nav/mapmatch/graph/edge';
import { Oneway, type RoadClass } from '../../../nav/mapmatch/graph/graphFormat';
import type { EdgeEnd, NearestPoint, RoadExit, RoadGraph } from '../../../nav/mapmatch/graph/graphRecords';
import type { RouteEdge, RouteGraph, RouteNode } from '../../../services/routing/search/routeGraph';

/** A road as drawn. It meets others in the points that they share. */
export interface Way {
  points: readonly LatLon[];
  cls: RoadClass;
  /**
   * Relative to the order of the points; left out, it counts as `Oneway.none`.
   */
  oneway?: Oneway;
  /** `EdgeFlag` bits */
  flags?: number;
  /**
   * Stored as 0 when left out.
   */
  maxspeedKph?: number;
}

interface MemoryNode extends RouteNode {
  /** Metres in the frame. */
  e: number;
  n: number;
  /**
   * One entry for each end, so an edge that starts and finishes here is listed twice.
   */
  edges: EdgeEnd[];
}

interface MemoryEdge extends RouteEdge {
  /** Place of its way in the list that the graph was made of. */
  wayId: number;
  cls: RoadClass;
  oneway: Oneway;
}

/** Decimals by which points are told apart: a centimetre. */
const SAME_POINT_DECIMALS = 7;
/** The whole graph counts as one tile. */
const ONLY_TILE = 0;
/** A way straight back counts as one to the right, whatever the rounding says. */
const ROUNDING_RAD = 1e-9;

/** The roads of a small made-up place. Whoever searches it must use the same frame. */
export class MemoryRoadGraph implements RoadGraph, RouteGraph {
  readonly nodes: MemoryNode[] = [];
  readonly edges: MemoryEdge[] = [];
  private readonly nodeAt = new Map<string, MemoryNode>();

  constructor(
    private readonly frame: LocalFrame,
    ways: readonly Way[],
  ) {
    const waysThrough = new Map<string, number>();
    for (const { points } of ways) {
      // The set counts a way once per point, however often it passes there, so a closed loop isn't
      // cut where it meets itself.
      for (const key of new Set(points.map(keyOf))) waysThrough.set(key, (waysThrough.get(key) ?? 0) + 1);
    }
    ways.forEach((way, wayId) => {
      const { points } = way;
      let start = 0;
      for (let i = 1; i < points.length; i++) {
        // An edge runs on to the next shared point or the way's end. If only c is shared, a, b, c,
        // d gives a-b-c and c-d, with c in both. A way of fewer than two points adds nothing.
        if (i < points.length - 1 && waysThrough.get(keyOf(points[i])) === 1) continue;
        this.addEdge(way, wayId, points.slice(start, i + 1));
        start = i;
      }
    });
  }

  private addEdge({ cls, oneway, flags, maxspeedKph }: Way, wayId: number, points: readonly LatLon[]): void {
    // Longitude goes first, so that in both flat arrays the eastward value of point i is at 2i and
    // the northward one at 2i + 1.
    const lonLat = Float64Array.from(points.flatMap(({ lat, lon }) => [lon, lat]));
    const xy = new Float64Array(lonLat.length);
    this.frame.toEnuArray(lonLat, xy);
    const cum = new Float64Array(points.length);
    for (let i = 1; i < cum.length; i++) {
      // Metres from the start to each point: stretches of 30 and 40 give 0, 30, 70, and the last
      // is the edge's length.
      cum[i] = cum[i - 1] + Math.hypot(xy[2 * i] - xy[2 * i - 2], xy[2 * i + 1] - xy[2 * i - 1]);
    }
    const [from, to] = [this.nodeOf(points[0]), this.nodeOf(points.at(-1)!)];
    const id = this.edges.length;
    this.edges.push({
      id,
      wayId,
      from: from.id,
      to: to.id,
      lengthM: cum[cum.length - 1],
      cls,
      oneway: oneway ?? Oneway.none,
      flags: flags ?? 0,
      maxspeedKph: maxspeedKph ?? 0,
      lonLat,
      xy,
      cum,
    });
    // End 0 is where the edge's points begin and 1 where they finish; `exits` derives directions
    // from this.
    from.edges.push({ edge: id, end: 0 });
    to.edges.push({ edge: id, end: 1 });
  }

  private nodeOf(point: LatLon): MemoryNode {
    const key = keyOf(point);
    const known = this.nodeAt.get(key);
    // Points that round to the same key share a node, which keeps the position of the first.
    if (known) return known;
    const [e, n] = this.frame.toEnu(point);
    const node = { id: this.nodes.length, lat: point.lat, lon: point.lon, e, n, flags: 0, edges: [] };
    this.nodes.push(node);
    this.nodeAt.set(key, node);
    return node;
  }

  edgesNear(e: number, n: number, radiusM: number): NearestPoint<MemoryEdge>[] {
    // Measures the edges one by one, which suits a small place. The radius itself still counts as
    // near, and the nearest comes first.
    return this.edges
      .map(edge => closestPoint(edge, e, n))
      .filter(({ distanceM }) => distanceM <= radiusM)
      .sort((a, b) => a.distanceM - b.distanceM);
  }

  edge(id: number): MemoryEdge {
    const edge = this.edges[id];
    if (!edge) throw new RangeError(`no edge ${id}`);
    return edge;
  }

  node(id: number): MemoryNode {
    const node = this.nodes[id];
    if (!node) throw new RangeError(`no node ${id}`);
    return node;
  }

  exits(edge: number, dir: number): RoadExit[] {
    const arriving = this.edge(edge);
    const forth = dir === 1;
    // Travelling against the points' order, one arrives at the edge's start, heading opposite to
    // the way it sets out.
    const arrivalRad = forth ? endHeading(arriving) : startHeading(arriving) + Math.PI;
    // The node also lists the edge just travelled, so turning back is among the exits, marked
    // `uTurn`. Exits against a one-way street are marked too, not left out.
    return this.node(forth ? arriving.to : arriving.from).edges.map(({ edge: id, end }) => {
      const leaving = this.edge(id);
      const departureRad = end === 0 ? startHeading(leaving) : endHeading(leaving) + Math.PI;
      // Straight back can come out as just above -π or as π. Results within the rounding margin of
      // -π are set to π below, so that the side doesn't depend on the last digits.
      const turnRad = wrapAngle(departureRad - arrivalRad);
      return {
        edge: id,
        dir: end === 0 ? 1 : -1,
        turnRad: turnRad < ROUNDING_RAD - Math.PI ? Math.PI : turnRad,
        againstOneway: leaving.oneway === (end === 0 ? Oneway.backward : Oneway.forward),
        restricted: false,
        uTurn: id === edge,
      };
    });
  }

  tilesAround(): number[] {
    return [ONLY_TILE];
  }

  /**
   * The roads stay in memory anyway, so there is nothing to hold on to.
   */
  pin(): void {}
}

const keyOf = ({ lat, lon }: LatLon) =>
  `${lat.toFixed(SAME_POINT_DECIMALS)},${lon.toFixed(SAME_POINT_DECIMALS)}`;
