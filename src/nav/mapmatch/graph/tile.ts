import type { LocalFrame } from '../../geo/frame';
import { type EdgeFields, TileEdge } from './edge';
import {
  COORD_SCALE,
  EDGE_BYTES,
  graphId,
  NODE_BYTES,
  REF_BYTES,
  RESTRICTION_BYTES,
  SPATIAL_BYTES,
  TILE_HEADER_BYTES,
  VERTEX_BYTES,
} from './graphFormat';
import type { EdgeEnd, RoadNode } from './graphRecords';
import type { Cached } from './tileCache';

export interface Restriction {
  /** `RestrictionKind` */
  kind: number;
  from: number;
  to: number;
}

/** West, south, east and north of one edge, in the file's coordinate units. */
const BOX = 4;

/**
 * One tile's block, read in place. The columns of each record are named where they are read, counted in
 * elements of the view that fits them.
 */
export class Tile implements Cached {
  used = 0;
  readonly weight = 1;
  /** Id of its first node and of its first edge. */
  readonly firstId: number;
  readonly nodeCount: number;
  readonly edgeCount: number;
  private readonly spatialCount: number;
  private readonly refCount: number;
  private readonly vertexCount: number;
  private readonly restrictionCount: number;

  private readonly u8: Uint8Array;
  private readonly u16: Uint16Array;
  private readonly u32: Uint32Array;
  private readonly i32: Int32Array;
  private readonly f32: Float32Array;
  private readonly vertices: Int32Array;

  /** Byte offsets of the arrays in the block. */
  private readonly refsAt: number;
  private readonly edgesAt: number;
  private readonly restrictionsFrom: number;
  private readonly spatialAt: number;

  private edgeRecords: (TileEdge | undefined)[];
  private nodeRecords: (TileNode | undefined)[];
  private boxes: Int32Array | null = null;

  constructor(
    readonly index: number,
    bytes: Uint8Array,
  ) {
    if (bytes.length < TILE_HEADER_BYTES) {
      throw new Error(
        `road graph, tile ${index}: header needs ${TILE_HEADER_BYTES} bytes, ${bytes.length} there`,
      );
    }
    // A part of a larger buffer may be misaligned, and would keep that whole buffer alive.
    const buffer = bytes.length === bytes.buffer.byteLength ? bytes.buffer : bytes.slice().buffer;
    const words = Math.floor(buffer.byteLength / 4);
    this.u8 = new Uint8Array(buffer);
    this.u16 = new Uint16Array(buffer, 0, words * 2);
    this.u32 = new Uint32Array(buffer, 0, words);
    this.i32 = new Int32Array(buffer, 0, words);
    this.f32 = new Float32Array(buffer, 0, words);

    this.firstId = graphId(index, 0);
    const counts = this.u32;
    this.nodeCount = counts[0];
    this.refCount = counts[1];
    this.edgeCount = counts[2];
    this.vertexCount = counts[3];
    this.restrictionCount = counts[4];
    this.spatialCount = counts[5];
    this.refsAt = TILE_HEADER_BYTES + NODE_BYTES * this.nodeCount;
    this.edgesAt = this.refsAt + REF_BYTES * this.refCount;
    const verticesAt = this.edgesAt + EDGE_BYTES * this.edgeCount;
    this.restrictionsFrom = verticesAt + VERTEX_BYTES * this.vertexCount;
    this.spatialAt = this.restrictionsFrom + RESTRICTION_BYTES * this.restrictionCount;
    const needed = this.spatialAt + SPATIAL_BYTES * this.spatialCount;
    if (needed > bytes.length) {
      throw new Error(`road graph, tile ${index}: records need ${needed} bytes, ${bytes.length} there`);
    }
    this.vertices = new Int32Array(buffer, verticesAt, 2 * this.vertexCount);
    this.edgeRecords = new Array(this.edgeCount);
    this.nodeRecords = new Array(this.nodeCount);
  }

  nodeLon(k: number): number {
    return this.i32[this.nodeWord(k)] * COORD_SCALE;
  }

  nodeLat(k: number): number {
    return this.i32[this.nodeWord(k) + 1] * COORD_SCALE;
  }

  nodeDegree(k: number): number {
    return this.u16[2 * this.nodeWord(k) + 6];
  }

  nodeFlags(k: number): number {
    return this.u16[2 * this.nodeWord(k) + 7];
  }

  private nodeWord(k: number): number {
    return (TILE_HEADER_BYTES + NODE_BYTES * k) / 4;
  }

  /** The node's i-th ref, for `refEdge` and `refEnd`. */
  nodeRef(k: number, i: number): number {
    const ref = this.u32[this.nodeWord(k) + 2] + i;
    if (ref >= this.refCount) throw this.damaged(`node ${k}`, `ref ${ref}`, this.refCount);
    return ref;
  }

  refEdge(ref: number): number {
    return this.idAt(this.refsAt + REF_BYTES * ref);
  }

  /** 0 when the node is the edge's `from` node, 1 when it is its `to` node. */
  refEnd(ref: number): 0 | 1 {
    return this.u16[(this.refsAt + REF_BYTES * ref) / 2 + 3] === 0 ? 0 : 1;
  }

  nodeEdges(k: number): EdgeEnd[] {
    return Array.from({ length: this.nodeDegree(k) }, (_, i) => {
      const ref = this.nodeRef(k, i);
      return { edge: this.refEdge(ref), end: this.refEnd(ref) };
    });
  }

  spatial(i: number): number {
    return this.idAt(this.spatialAt + SPATIAL_BYTES * i);
  }

  /** A tile number and an index in that tile, as refs, restrictions and spatial entries hold them. */
  private idAt(byte: number): number {
    return graphId(this.u32[byte / 4], this.u16[byte / 2 + 2]);
  }

  /** The turn restrictions of each node that has any, by the node's index. */
  restrictionsByNode(): Map<number, Restriction[]> {
    const byVia = new Map<number, Restriction[]>();
    for (let i = 0; i < this.restrictionCount; i++) {
      const at = this.restrictionsFrom + RESTRICTION_BYTES * i;
      const via = this.u16[at / 2];
      const restriction = { kind: this.u8[at + 2], from: this.idAt(at + 4), to: this.idAt(at + 12) };
      const known = byVia.get(via);
      if (known) known.push(restriction);
      else byVia.set(via, [restriction]);
    }
    return byVia;
  }

  /** Edge `a`, or undefined when the tile has none of that number. */
  edge(a: number, frame: LocalFrame): TileEdge | undefined {
    const known = this.edgeRecords[a];
    if (known || a >= this.edgeCount) return known;
    const edge = new TileEdge(this.edgeFields(a), frame);
    this.edgeRecords[a] = edge;
    return edge;
  }

  /** What stands in the record of edge `a`, which must be one of the tile's. */
  edgeFields(a: number): EdgeFields {
    const word = (this.edgesAt + EDGE_BYTES * a) / 4;
    return {
      id: graphId(this.index, a),
      from: graphId(this.index, this.u16[2 * word]),
      cls: this.u8[4 * word + 2],
      oneway: this.u8[4 * word + 3],
      flags: this.u16[2 * word + 2],
      to: graphId(this.u32[word + 2], this.u16[2 * word + 6]),
      maxspeedKph: this.u8[4 * word + 14],
      lengthM: this.f32[word + 4],
      wayId: this.u32[word + 6],
      vertices: this.vertices,
      firstVertex: this.firstVertex(a),
      vertexCount: this.u16[2 * word + 3],
    };
  }

  /** Where the edge's line begins in the tile's vertices; its whole run is known to lie there. */
  private firstVertex(a: number): number {
    const word = (this.edgesAt + EDGE_BYTES * a) / 4;
    const count = this.u16[2 * word + 3];
    const first = this.u32[word + 5];
    if (count === 0) throw new Error(`road graph, tile ${this.index}: edge ${a} has no vertices`);
    if (first + count > this.vertexCount) {
      throw this.damaged(`edge ${a}`, `vertex ${first + count - 1}`, this.vertexCount);
    }
    return first;
  }

  /** Node `k`, or undefined when the tile has none of that number. */
  node(k: number, frame: LocalFrame): TileNode | undefined {
    const known = this.nodeRecords[k];
    if (known || k >= this.nodeCount) return known;
    const node = new TileNode(this, k, frame);
    this.nodeRecords[k] = node;
    return node;
  }

  /** Records made from now on take the frame of their making. */
  forgetRecords(): void {
    this.edgeRecords = new Array(this.edgeCount);
    this.nodeRecords = new Array(this.nodeCount);
  }

  /**
   * The boxes round the edges that cross this tile, four numbers each, in the order of `spatial`. They are in
   * the file's own units, so they outlive every frame. `tileOf` finds the tile of an edge stored elsewhere.
   */
  spatialBoxes(tileOf: (edge: number) => Tile): Int32Array {
    if (this.boxes) return this.boxes;
    const boxes = new Int32Array(BOX * this.spatialCount);
    for (let i = 0; i < this.spatialCount; i++) {
      const id = this.spatial(i);
      const tile = tileOf(id);
      tile.writeBox(id - tile.firstId, boxes, BOX * i);
    }
    this.boxes = boxes;
    return boxes;
  }

  private writeBox(a: number, boxes: Int32Array, at: number): void {
    if (a >= this.edgeCount) throw new RangeError(`no edge ${graphId(this.index, a)}`);
    const first = this.firstVertex(a);
    const end = first + this.u16[(this.edgesAt + EDGE_BYTES * a) / 2 + 3];
    let west = this.vertices[2 * first];
    let south = this.vertices[2 * first + 1];
    let east = west;
    let north = south;
    for (let v = first + 1; v < end; v++) {
      const lon = this.vertices[2 * v];
      const lat = this.vertices[2 * v + 1];
      if (lon < west) west = lon;
      else if (lon > east) east = lon;
      if (lat < south) south = lat;
      else if (lat > north) north = lat;
    }
    boxes[at] = west;
    boxes[at + 1] = south;
    boxes[at + 2] = east;
    boxes[at + 3] = north;
  }

  private damaged(record: string, target: string, count: number): Error {
    return new Error(`road graph, tile ${this.index}: ${record} names ${target} of ${count}`);
  }
}

/** A node of the road-graph file, placed in the frame it was made in. */
export class TileNode implements RoadNode {
  readonly id: number;
  readonly lat: number;
  readonly lon: number;
  readonly e: number;
  readonly n: number;
  readonly flags: number;
  readonly degree: number;
  private tile: Tile | null;
  private ends: EdgeEnd[] = [];

  constructor(
    tile: Tile,
    private readonly index: number,
    frame: LocalFrame,
  ) {
    this.tile = tile;
    this.id = graphId(tile.index, index);
    this.lat = tile.nodeLat(index);
    this.lon = tile.nodeLon(index);
    this.e = frame.east(this.lon);
    this.n = frame.north(this.lat);
    this.flags = tile.nodeFlags(index);
    this.degree = tile.nodeDegree(index);
  }

  /** Read on first use; the tile is then let go. */
  get edges(): readonly EdgeEnd[] {
    if (this.tile) {
      this.ends = this.tile.nodeEdges(this.index);
      this.tile = null;
    }
    return this.ends;
  }
}
