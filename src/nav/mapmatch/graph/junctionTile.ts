import type { LocalFrame } from '../../geo/frame';
import { atan2 } from '../../geo/portableMath';
import { COORD_SCALE, Oneway } from './graphFormat';
import type { WayOn } from './junction';
import type { Restriction, Tile } from './tile';
import type { Cached } from './tileCache';

// Bundlers read an import through a getter, which is dear in loops that run a million times a second.
const DEGREES = COORD_SCALE;
const { forward, backward } = Oneway;

/*
 * The tile is one buffer: its edges, then its ways on, then its nodes. The columns of an edge are named by their
 * place, counted in elements of the view that fits them; all of them lie in one or two lines of the processor's
 * cache, since a search jumps from edge to edge.
 */
const EDGE_BYTES = 56;
const EDGE_DOUBLES = EDGE_BYTES / 8;
/** Headings of the first and of the last stretch, in the drawn direction. */
const START_RAD = 0;
const END_RAD = 1;
/** Graph id of the `to` node. */
const TO = 2;
const EDGE_WORDS = EDGE_BYTES / 4;
/** Longitude and latitude of the `from` end and of the `to` end, in the file's units. */
const FROM_LON = 6;
const TO_LON = 8;
const LENGTH = 10;
const EDGE_SHORTS = EDGE_BYTES / 2;
/** Index of the `from` node, which lies in the same tile. */
const FROM = 22;
const FLAGS = 23;
const CLASS = 48;
const ONEWAY = 49;
const MAXSPEED = 50;

/** 2 × the edge's graph id, + 1 for a way against its drawn direction. */
const WAY_BYTES = 8;

/** The place of the node's first way on (u32), their count and the `NodeFlag` bits (u16). */
const NODE_BYTES = 8;

/** What a tile takes beside its buffer. */
const OVERHEAD_BYTES = 900;

/**
 * One tile's junctions: what finding a way needs of its roads, without their lines. It takes two thirds of the
 * memory of the tile's block, and a fraction in the country, and outlives it, so that a long route reads each tile once.
 */
export class JunctionTile implements Cached {
  used = 0;
  readonly index: number;
  /** Weight in bytes. */
  readonly weight: number;
  readonly firstId: number;
  private readonly edgeCount: number;
  private readonly nodeCount: number;
  private readonly restrictions: ReadonlyMap<number, readonly Restriction[]>;

  private readonly f64: Float64Array;
  private readonly f32: Float32Array;
  private readonly i32: Int32Array;
  private readonly u16: Uint16Array;
  private readonly u8: Uint8Array;
  /** Place of the first way on in `f64`, and of the first node in `i32`. */
  private readonly waysAt: number;
  private readonly nodesAt: number;

  constructor(tile: Tile, frame: LocalFrame) {
    this.index = tile.index;
    this.firstId = tile.firstId;
    this.edgeCount = tile.edgeCount;
    this.nodeCount = tile.nodeCount;
    this.restrictions = tile.restrictionsByNode();

    let ways = 0;
    for (let k = 0; k < this.nodeCount; k++) ways += tile.nodeDegree(k);
    const bytes = EDGE_BYTES * this.edgeCount + WAY_BYTES * ways + NODE_BYTES * this.nodeCount;
    const buffer = new ArrayBuffer(bytes);
    this.weight = bytes + OVERHEAD_BYTES;
    this.f64 = new Float64Array(buffer);
    this.f32 = new Float32Array(buffer);
    this.i32 = new Int32Array(buffer);
    this.u16 = new Uint16Array(buffer);
    this.u8 = new Uint8Array(buffer);
    this.waysAt = EDGE_DOUBLES * this.edgeCount;
    this.nodesAt = 2 * (this.waysAt + ways);

    for (let a = 0; a < this.edgeCount; a++) this.takeEdge(tile, a, frame);
    for (let k = 0, way = 0; k < this.nodeCount; k++) {
      const degree = tile.nodeDegree(k);
      const word = this.nodesAt + 2 * k;
      this.i32[word] = way;
      this.u16[2 * word + 2] = degree;
      this.u16[2 * word + 3] = tile.nodeFlags(k);
      for (let i = 0; i < degree; i++) {
        const ref = tile.nodeRef(k, i);
        this.f64[this.waysAt + way++] = 2 * tile.refEdge(ref) + tile.refEnd(ref);
      }
    }
  }

  private takeEdge(tile: Tile, a: number, frame: LocalFrame): void {
    const edge = tile.edgeFields(a);
    const { vertices } = edge;
    const first = 2 * edge.firstVertex;
    const last = first + 2 * (edge.vertexCount - 1);
    this.f64[EDGE_DOUBLES * a + TO] = edge.to;
    this.i32[EDGE_WORDS * a + FROM_LON] = vertices[first];
    this.i32[EDGE_WORDS * a + FROM_LON + 1] = vertices[first + 1];
    this.i32[EDGE_WORDS * a + TO_LON] = vertices[last];
    this.i32[EDGE_WORDS * a + TO_LON + 1] = vertices[last + 1];
    this.f32[EDGE_WORDS * a + LENGTH] = edge.lengthM;
    this.u16[EDGE_SHORTS * a + FROM] = edge.from - this.firstId;
    this.u16[EDGE_SHORTS * a + FLAGS] = edge.flags;
    this.u8[EDGE_BYTES * a + CLASS] = edge.cls;
    this.u8[EDGE_BYTES * a + ONEWAY] = edge.oneway;
    this.u8[EDGE_BYTES * a + MAXSPEED] = edge.maxspeedKph;

    // Stretches of no length have no heading.
    let v = first;
    while (v < last && vertices[v] === vertices[v + 2] && vertices[v + 1] === vertices[v + 3]) v += 2;
    if (v === last) return;
    this.f64[EDGE_DOUBLES * a + START_RAD] = headingAt(vertices, v, frame);
    v = last - 2;
    while (vertices[v] === vertices[v + 2] && vertices[v + 1] === vertices[v + 3]) v -= 2;
    this.f64[EDGE_DOUBLES * a + END_RAD] = headingAt(vertices, v, frame);
  }

  has(edge: number): boolean {
    return edge >= this.firstId && edge < this.firstId + this.edgeCount;
  }

  /** Heading of a traveller who comes to the end of an edge. */
  arrivalRad(edge: number, dir: number): number {
    const at = EDGE_DOUBLES * (edge - this.firstId);
    return dir === 1 ? this.f64[at + END_RAD] : fold(this.f64[at + START_RAD] + Math.PI);
  }

  /** Graph id of the node there. */
  nodeAhead(edge: number, dir: number): number {
    const a = edge - this.firstId;
    return dir === 1 ? this.f64[EDGE_DOUBLES * a + TO] : this.firstId + this.u16[EDGE_SHORTS * a + FROM];
  }

  /** Where an edge ends in a direction. */
  placeEnd(edge: number, dir: number, out: { lat: number; lon: number }): void {
    const at = EDGE_WORDS * (edge - this.firstId) + (dir === 1 ? TO_LON : FROM_LON);
    out.lon = this.i32[at] * DEGREES;
    out.lat = this.i32[at + 1] * DEGREES;
  }

  /** Number of edge ends at a node; none at a node that isn't there. */
  degree(node: number): number {
    const k = node - this.firstId;
    return k < this.nodeCount ? this.u16[2 * (this.nodesAt + 2 * k) + 2] : 0;
  }

  nodeFlags(node: number): number {
    return this.u16[2 * (this.nodesAt + 2 * (node - this.firstId)) + 3];
  }

  /** The node's i-th way on, as 2 × edge, + 1 against the drawn direction. */
  wayOn(node: number, i: number): number {
    return this.f64[this.waysAt + this.i32[this.nodesAt + 2 * (node - this.firstId)] + i];
  }

  restrictionsAt(node: number): readonly Restriction[] | undefined {
    return this.restrictions.size > 0 ? this.restrictions.get(node - this.firstId) : undefined;
  }

  /** Fills in all but the restriction of a way on whose edge and direction are known. */
  describe(way: WayOn, arrivalRad: number): void {
    const a = way.edge - this.firstId;
    const forth = way.dir === 1;
    const at = EDGE_DOUBLES * a;
    const departureRad = forth ? this.f64[at + START_RAD] : fold(this.f64[at + END_RAD] + Math.PI);
    way.turnRad = fold(departureRad - arrivalRad);
    way.againstOneway = this.u8[EDGE_BYTES * a + ONEWAY] === (forth ? backward : forward);
    way.cls = this.u8[EDGE_BYTES * a + CLASS];
    way.flags = this.u16[EDGE_SHORTS * a + FLAGS];
    way.maxspeedKph = this.u8[EDGE_BYTES * a + MAXSPEED];
    way.lengthM = this.f32[EDGE_WORDS * a + LENGTH];
    this.placeEnd(way.edge, way.dir, way);
  }
}

/** Heading of the stretch from the vertex at `v` to the next. */
function headingAt(vertices: Int32Array, v: number, frame: LocalFrame): number {
  const east = frame.east(vertices[v + 2] * DEGREES) - frame.east(vertices[v] * DEGREES);
  const north = frame.north(vertices[v + 3] * DEGREES) - frame.north(vertices[v + 1] * DEGREES);
  return atan2(east, north);
}

/** Into (−π, π], from at most a full turn outside. */
function fold(angle: number): number {
  if (angle > Math.PI) return angle - 2 * Math.PI;
  return angle <= -Math.PI ? angle + 2 * Math.PI : angle;
}
