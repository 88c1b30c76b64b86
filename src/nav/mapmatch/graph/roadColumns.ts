import type { LocalFrame } from '../../geo/frame';
import { atan2 } from '../../geo/portableMath';
import { COORD_SCALE } from './format';
import type { Restriction, Tile } from './tile';
import type { Cached } from './tileCache';

/** What a tile's columns take beside their numbers: thirteen views and the record that holds them. */
const VIEWS_BYTES = 1500;

/**
 * One tile's roads without their lines, as columns: what finding a way needs. They take half as much memory as
 * the tile's block, or less in the country, and outlive it, so that a long route reads each tile once.
 */
export class RoadColumns implements Cached {
  used = 0;
  readonly index: number;
  /** In bytes. */
  readonly weight: number;
  readonly firstId: number;
  readonly edgeCount: number;
  readonly nodeCount: number;
  readonly restrictions: ReadonlyMap<number, readonly Restriction[]>;

  /** Two headings for each edge, in the drawn direction: of its first and of its last stretch. */
  readonly headings: Float64Array;
  /** Graph id of each edge's `to` node. */
  readonly to: Float64Array;
  /** Index of each edge's `from` node, which lies in this tile. */
  readonly from: Uint16Array;
  /** Longitude and latitude of each edge's `from` end and of its `to` end, in the file's units. */
  readonly ends: Int32Array;
  readonly lengthM: Float32Array;
  readonly flags: Uint16Array;
  readonly cls: Uint8Array;
  readonly oneway: Uint8Array;
  readonly maxspeedKph: Uint8Array;

  readonly nodeFlags: Uint16Array;
  /** Node by node, the ways on from there: 2 × edge, + 1 for a way against the drawn direction. */
  readonly waysOn: Float64Array;
  /** Where in `waysOn` those of each node begin; one entry more for the end. */
  readonly firstWay: Uint32Array;

  constructor(tile: Tile, frame: LocalFrame) {
    const { edgeCount, nodeCount } = tile;
    let ways = 0;
    for (let k = 0; k < nodeCount; k++) ways += tile.nodeDegree(k);
    this.index = tile.index;
    this.firstId = tile.firstId;
    this.edgeCount = edgeCount;
    this.nodeCount = nodeCount;
    this.restrictions = tile.restrictionsByNode();

    // In one buffer, widest first: most tiles are small, and every buffer costs memory of its own.
    const bytes = 51 * edgeCount + 8 * ways + 6 * nodeCount + 4;
    const buffer = new ArrayBuffer(bytes);
    let at = 0;
    const place = (width: number, length: number): [ArrayBuffer, number, number] => {
      at += width * length;
      return [buffer, at - width * length, length];
    };
    this.headings = new Float64Array(...place(8, 2 * edgeCount));
    this.to = new Float64Array(...place(8, edgeCount));
    this.waysOn = new Float64Array(...place(8, ways));
    this.ends = new Int32Array(...place(4, 4 * edgeCount));
    this.lengthM = new Float32Array(...place(4, edgeCount));
    this.firstWay = new Uint32Array(...place(4, nodeCount + 1));
    this.from = new Uint16Array(...place(2, edgeCount));
    this.flags = new Uint16Array(...place(2, edgeCount));
    this.nodeFlags = new Uint16Array(...place(2, nodeCount));
    this.cls = new Uint8Array(...place(1, edgeCount));
    this.oneway = new Uint8Array(...place(1, edgeCount));
    this.maxspeedKph = new Uint8Array(...place(1, edgeCount));
    this.weight = bytes + VIEWS_BYTES;

    for (let a = 0; a < edgeCount; a++) this.takeEdge(tile, a, frame);
    for (let k = 0, way = 0; k < nodeCount; k++) {
      this.nodeFlags[k] = tile.nodeFlags(k);
      for (let i = 0; i < tile.nodeDegree(k); i++, way++) {
        const ref = tile.nodeRef(k, i);
        this.waysOn[way] = 2 * tile.refEdge(ref) + tile.refEnd(ref);
      }
      this.firstWay[k + 1] = way;
    }
  }

  private takeEdge(tile: Tile, a: number, frame: LocalFrame): void {
    const edge = tile.edgeFields(a);
    this.to[a] = edge.to;
    this.from[a] = edge.from - this.firstId;
    this.lengthM[a] = edge.lengthM;
    this.flags[a] = edge.flags;
    this.cls[a] = edge.cls;
    this.oneway[a] = edge.oneway;
    this.maxspeedKph[a] = edge.maxspeedKph;

    const { vertices } = edge;
    const first = 2 * edge.firstVertex;
    const last = first + 2 * (edge.vertexCount - 1);
    this.ends[4 * a] = vertices[first];
    this.ends[4 * a + 1] = vertices[first + 1];
    this.ends[4 * a + 2] = vertices[last];
    this.ends[4 * a + 3] = vertices[last + 1];

    // Stretches of no length have no heading.
    let v = first;
    while (v < last && vertices[v] === vertices[v + 2] && vertices[v + 1] === vertices[v + 3]) v += 2;
    if (v === last) return;
    this.headings[2 * a] = headingAt(vertices, v, frame);
    v = last - 2;
    while (vertices[v] === vertices[v + 2] && vertices[v + 1] === vertices[v + 3]) v -= 2;
    this.headings[2 * a + 1] = headingAt(vertices, v, frame);
  }
}

/** Heading of the stretch from the vertex at `v` to the next. */
function headingAt(vertices: Int32Array, v: number, frame: LocalFrame): number {
  const east = frame.east(vertices[v + 2] * COORD_SCALE) - frame.east(vertices[v] * COORD_SCALE);
  const north = frame.north(vertices[v + 3] * COORD_SCALE) - frame.north(vertices[v + 1] * COORD_SCALE);
  return atan2(east, north);
}
