/*
 * Serialises a road network into one binary file of map tiles. writeGraph gives nodes, then edges,
 * a graph id made of a tile and a position in it, since an edge lives in the tile of its `from`
 * node. The grid from gridOver supplies tile numbers, and the header and directory precede the
 * tiles that writeTile appends. The order in which ids are handed out is the order in which
 * records are written, so both must change together.
 */
import { haversineM } from '../../src/nav/geo/geodesy';
import {
  COORD_SCALE,
  GRAPH_FORMAT,
  GRAPH_MAGIC,
  graphId,
  HEADER_BYTES,
  idIndex,
  idTile,
  NodeFlag,
  type Oneway,
  type RestrictionKind,
  type RoadClass,
  tileXY,
} from '../../src/nav/mapmatch/graph/graphFormat';
import { MapFileWriter } from '../mapFileWriter';

/** A road network before it is cut into tiles: everything is named by its position in these lists. */
export interface RoadNetwork {
  nodes: RoadNode[];
  edges: RoadEdge[];
  restrictions: TurnRestriction[];
}

export interface RoadNode {
  /** Microdegrees. */
  lon: number;
  lat: number;
  /** `NodeFlag` bits; dead ends are found by the writer. */
  flags: number;
}

/**
 * `from` and `to` are positions in the network's `nodes`.
 */
export interface RoadEdge {
  from: number;
  to: number;
  cls: RoadClass;
  oneway: Oneway;
  /** `EdgeFlag` bits. */
  flags: number;
  /** 0 for none. */
  maxspeedKph: number;
  wayId: number;
  /** lon, lat, lon, lat, … in microdegrees, from the `from` node to the `to` node, both included. */
  line: number[];
}

/**
 * `from` and `to` are positions in `edges`, while `via` is one in `nodes`.
 */
export interface TurnRestriction {
  kind: RestrictionKind;
  from: number;
  via: number;
  to: number;
}

export interface GraphOptions {
  /** Day of the map data, as in 2024-05-31. */
  osmDate: string;
  /** Level of the tile grid. */
  zoom?: number;
}

export interface WrittenGraph {
  bytes: Uint8Array<ArrayBuffer>;
  /** The graph id of each node and edge of the network. */
  nodeIds: number[];
  edgeIds: number[];
}

/** Tiles of about 3 km at Ukrainian latitudes: few reads for a route, little to read for a position. */
const DEFAULT_ZOOM = 13;
/**
 * A position in a tile is written as 16 bits, so 65536 entries take the indexes 0 to 65535 and one
 * more would not fit.
 */
const MAX_PER_TILE = 65536;

export function writeGraph(network: RoadNetwork, options: GraphOptions): WrittenGraph {
  const zoom = options.zoom ?? DEFAULT_ZOOM;
  const grid = gridOver(network, zoom);
  const tiles = Array.from({ length: grid.nx * grid.ny }, emptyTile);

  const nodeIds = network.nodes.map((node, n) => {
    const tile = grid.tileAt(node.lon, node.lat);
    // `push` returns the new length, so the third node of a tile gets index 2.
    return graphId(tile, tiles[tile].nodes.push(n) - 1);
  });
  // Needs the finished node ids. Sharing the tile of the `from` node lets an edge record name that
  // node by its index alone.
  const edgeIds = network.edges.map((edge, e) => {
    const tile = idTile(nodeIds[edge.from]);
    return graphId(tile, tiles[tile].edges.push(e) - 1);
  });
  for (const tile of tiles) {
    if (Math.max(tile.nodes.length, tile.edges.length) > MAX_PER_TILE) {
      throw new Error(`road graph: more than ${MAX_PER_TILE} roads or junctions in a tile of zoom ${zoom}`);
    }
  }
  network.restrictions.forEach((restriction, r) => {
    tiles[idTile(nodeIds[restriction.via])].restrictions.push(r);
  });
  // Lists an edge in each tile that its line touches, even where it has no node, so one tile is
  // enough to find the roads near a position.
  network.edges.forEach((edge, e) => {
    for (const tile of grid.tilesUnder(edge.line)) tiles[tile].crossing.push(e);
  });

  const out = new MapFileWriter();
  out.ascii(GRAPH_MAGIC);
  out.u16(GRAPH_FORMAT);
  out.u16(zoom);
  out.u32(grid.x0);
  out.u32(grid.y0);
  out.u32(grid.nx);
  out.u32(grid.ny);
  out.u32(network.nodes.length);
  out.u32(network.edges.length);
  // The header fields written here must add up to HEADER_BYTES, or the directory patches below
  // would land on the wrong bytes.
  const directoryAt = HEADER_BYTES;
  const dataAt = directoryAt + 4 * (tiles.length + 1);
  out.u32(directoryAt);
  out.u32(dataAt);
  out.ascii(options.osmDate, 16);
  const builtAt = out.length;
  out.u32(0);
  out.u32(0);

  // One entry more than there are tiles: tile t spans entry t to entry t + 1, counted from
  // `dataAt`. Tiles of 100, 0 and 60 bytes give 0, 100, 100, 160, so an empty tile has equal ends.
  for (let entry = 0; entry <= tiles.length; entry++) out.u32(0);
  const refs = edgesAtNodes(network);
  tiles.forEach((tile, t) => {
    const isEmpty = tile.nodes.length + tile.crossing.length === 0;
    if (!isEmpty) writeTile(out, tile, { network, refs, nodeIds, edgeIds });
    out.patchU32(directoryAt + 4 * (t + 1), out.length - dataAt);
  });
  // Comes last because the stamp is a hash of everything written, taken while its own place still
  // holds zeros.
  out.stamp(builtAt);
  return { bytes: out.finish(), nodeIds, edgeIds };
}

/** What one tile stores, as positions in the network's lists. */
interface TileContent {
  nodes: number[];
  edges: number[];
  restrictions: number[];
  /** Edges of any tile whose line passes through this one. */
  crossing: number[];
}

function emptyTile(): TileContent {
  return { nodes: [], edges: [], restrictions: [], crossing: [] };
}

interface Numbered {
  network: RoadNetwork;
  /** For each node, the edges that end there: 2 × edge, + 1 for the edge's `to` end. */
  refs: number[][];
  nodeIds: number[];
  edgeIds: number[];
}

/**
 * The counts come first and the records of each table have a fixed size, so the start of every
 * table can be computed. Zero fields pad the records to multiples of 4 bytes.
 */
function writeTile(
  out: MapFileWriter,
  tile: TileContent,
  { network, refs, nodeIds, edgeIds }: Numbered,
): void {
  const nodeRefs = tile.nodes.map(n => refs[n]);
  const edges = tile.edges.map(e => network.edges[e]);
  out.u32(tile.nodes.length);
  out.u32(nodeRefs.reduce((sum, list) => sum + list.length, 0));
  out.u32(edges.length);
  out.u32(edges.reduce((sum, edge) => sum + edge.line.length / 2, 0));
  out.u32(tile.restrictions.length);
  out.u32(tile.crossing.length);

  let firstRef = 0;
  tile.nodes.forEach((n, k) => {
    const node = network.nodes[n];
    out.i32(node.lon);
    out.i32(node.lat);
    out.u32(firstRef);
    out.u16(nodeRefs[k].length);
    // A loop edge puts two refs on its node, which therefore doesn't count as a dead end. Nor does
    // a node flagged as boundary.
    const isDeadEnd = nodeRefs[k].length === 1 && !(node.flags & NodeFlag.boundary);
    out.u16(node.flags | (isDeadEnd ? NodeFlag.deadEnd : 0));
    firstRef += nodeRefs[k].length;
  });
  // Must follow the node order above, as `firstRef` counts into this list. For edge 7, ref 14 is
  // its `from` end and 15 its `to` end.
  for (const ref of nodeRefs.flat()) {
    writeId(out, edgeIds[ref >>> 1]);
    out.u16(ref & 1);
  }
  let firstVertex = 0;
  for (const edge of edges) {
    out.u16(idIndex(nodeIds[edge.from]));
    out.u8(edge.cls);
    out.u8(edge.oneway);
    out.u16(edge.flags);
    out.u16(edge.line.length / 2);
    // The far node may lie in another tile, so it needs its full id.
    writeId(out, nodeIds[edge.to]);
    out.u8(edge.maxspeedKph);
    out.u8(0);
    out.f32(lineLengthM(edge.line));
    out.u32(firstVertex);
    out.u32(edge.wayId);
    // Counts points, not coordinates, in the order in which the lines follow the edge records.
    firstVertex += edge.line.length / 2;
  }
  for (const edge of edges) {
    for (const coordinate of edge.line) out.i32(coordinate);
  }
  for (const r of tile.restrictions) {
    const { kind, from, via, to } = network.restrictions[r];
    // The restriction is stored in the tile of its `via` node, so an index is enough; its edges
    // may belong to other tiles.
    out.u16(idIndex(nodeIds[via]));
    out.u8(kind);
    out.u8(0);
    writeId(out, edgeIds[from]);
    out.u16(0);
    writeId(out, edgeIds[to]);
    out.u16(0);
  }
  for (const e of tile.crossing) {
    writeId(out, edgeIds[e]);
    out.u16(0);
  }
}

function writeId(out: MapFileWriter, id: number): void {
  out.u32(idTile(id));
  out.u16(idIndex(id));
}

function edgesAtNodes(network: RoadNetwork): number[][] {
  const refs: number[][] = network.nodes.map(() => []);
  network.edges.forEach((edge, e) => {
    refs[edge.from].push(2 * e);
    refs[edge.to].push(2 * e + 1);
  });
  return refs;
}

/** Length of a line of microdegrees in metres. */
export function lineLengthM(line: readonly number[]): number {
  let length = 0;
  // Starts at the second point; a line with fewer than two has length 0.
  for (let i = 2; i < line.length; i += 2) {
    length += haversineM(
      { lon: line[i - 2] * COORD_SCALE, lat: line[i - 1] * COORD_SCALE },
      { lon: line[i] * COORD_SCALE, lat: line[i + 1] * COORD_SCALE },
    );
  }
  return length;
}

/**
 * Takes the smallest box of tiles round all nodes and line points, so what the network holds gets
 * a number inside the grid.
 */
function gridOver(network: RoadNetwork, zoom: number) {
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
  const cover = (lon: number, lat: number) => {
    const [x, y] = tileXY(lon * COORD_SCALE, lat * COORD_SCALE, zoom);
    x0 = Math.min(x0, Math.floor(x));
    y0 = Math.min(y0, Math.floor(y));
    x1 = Math.max(x1, Math.floor(x));
    y1 = Math.max(y1, Math.floor(y));
  };
  for (const node of network.nodes) cover(node.lon, node.lat);
  for (const { line } of network.edges) for (let i = 0; i < line.length; i += 2) cover(line[i], line[i + 1]);
  if (x1 < x0) throw new Error('road graph: there are no roads to write');

  const nx = x1 - x0 + 1;
  const ny = y1 - y0 + 1;
  // Numbers tiles row by row from 0: with `nx` 3, column x0 + 1 of row y0 + 2 is tile 7.
  const number = (column: number, row: number) => (row - y0) * nx + (column - x0);
  return {
    x0,
    y0,
    nx,
    ny,
    tileAt(lon: number, lat: number): number {
      const [x, y] = tileXY(lon * COORD_SCALE, lat * COORD_SCALE, zoom);
      return number(Math.floor(x), Math.floor(y));
    },
    tilesUnder(line: readonly number[]): Set<number> {
      // A set, because neighbouring segments share cells and an edge should be listed once per
      // tile.
      const tiles = new Set<number>();
      let previous: [number, number] | null = null;
      for (let i = 0; i < line.length; i += 2) {
        const point = tileXY(line[i] * COORD_SCALE, line[i + 1] * COORD_SCALE, zoom);
        forEachCell(previous ?? point, point, (column, row) => tiles.add(number(column, row)));
        previous = point;
      }
      return tiles;
    },
  };
}

/** Visits the grid cells that a straight line touches, row by row. */
function forEachCell(a: number[], b: number[], visit: (column: number, row: number) => void): void {
  const [[xTop, yTop], [xBottom, yBottom]] = a[1] <= b[1] ? [a, b] : [b, a];
  // A level line would divide by zero, so it gets `xTop`; the clamps below then supply its real
  // ends.
  const xAt = (y: number) =>
    yBottom > yTop ? xTop + ((xBottom - xTop) * (y - yTop)) / (yBottom - yTop) : xTop;
  for (let row = Math.floor(yTop); row <= Math.floor(yBottom); row++) {
    // Clamped to the line's ends in the first and last row. From (0.5, 0.5) to (2.5, 1.5), row 0
    // runs from x 0.5 to 1.5 and visits columns 0 and 1; row 1 runs from 1.5 to 2.5 and visits 1
    // and 2.
    const enter = row <= yTop ? xTop : xAt(row);
    const leave = row + 1 >= yBottom ? xBottom : xAt(row + 1);
    const last = Math.floor(Math.max(enter, leave));
    for (let column = Math.floor(Math.min(enter, leave)); column <= last; column++) visit(column, row);
  }
}
