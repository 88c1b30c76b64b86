import type { LatLon, LocalFrame } from '../../geo/frame';
import type { ByteSource } from './byteSource';
import { closestPoint, type TileEdge } from './edge';
import { COORD_SCALE, GRAPH_FORMAT, GRAPH_MAGIC, HEADER_BYTES, idTile, tileXY } from './graphFormat';
import type { NearestPoint, RoadExit, RoadGraph } from './graphRecords';
import type { Junction } from './junction';
import { JunctionReader } from './junctionReader';
import { Tile, type TileNode } from './tile';
import { TileCache } from './tileCache';

const DEFAULT_CACHE_TILES = 128;

/**
 * Memory for junctions, for each tile of the cache. A tile of a dense city takes this much, one in the country a
 * thirtieth: with 512 tiles, a search across half of Ukraine finds room.
 */
const JUNCTION_BYTES_PER_TILE = 131072;

/** Tiles that are read at once for their junctions, unless they are larger than that together. */
const RUN_TILES = 8;
const RUN_BYTES = 65536;

export interface GraphInfo {
  format: number;
  zoom: number;
  x0: number;
  y0: number;
  nx: number;
  ny: number;
  nodes: number;
  edges: number;
  osmDate: string;
  builtAt: number;
  sizeBytes: number;
}

export interface GraphStats {
  tileLoads: number;
  bytesRead: number;
  cachedTiles: number;
}

if (new Uint8Array(Uint16Array.of(1).buffer)[0] !== 1) {
  throw new Error('road graph reader needs a little-endian platform');
}

/**
 * Answers every question about the roads of one region from its file, reading only the tiles that a question
 * touches. Plane geometry is in `frame`; records already handed out keep the frame of their making.
 */
export class TiledRoadGraph implements RoadGraph {
  readonly info: GraphInfo;
  readonly stats: GraphStats = { tileLoads: 0, bytesRead: 0, cachedTiles: 0 };
  private readonly dataOffset: number;
  private readonly directory: Uint32Array;
  private readonly cache: TileCache<Tile>;
  private readonly junctions: JunctionReader;
  /** Most questions are about the edge of the one before. */
  private lastEdge: TileEdge | undefined;
  private readonly tileOfEdge = (edge: number) => this.tileOrThrow(idTile(edge));

  constructor(
    private readonly source: ByteSource,
    private frameNow: LocalFrame,
    options: { cacheTiles?: number } = {},
  ) {
    const header = aligned(source.read(0, HEADER_BYTES));
    const u16 = new Uint16Array(header);
    const u32 = new Uint32Array(header);
    const magic = text(header, 0, 4);
    if (magic !== GRAPH_MAGIC || u16[2] !== GRAPH_FORMAT) {
      throw new Error(
        `not a format-${GRAPH_FORMAT} road graph (magic ${JSON.stringify(magic)}, format ${u16[2]})`,
      );
    }
    this.info = {
      format: u16[2],
      zoom: u16[3],
      x0: u32[2],
      y0: u32[3],
      nx: u32[4],
      ny: u32[5],
      nodes: u32[6],
      edges: u32[7],
      osmDate: text(header, 40, 16).split('\0', 1)[0],
      builtAt: u32[14],
      sizeBytes: source.size,
    };
    this.dataOffset = u32[9];
    this.directory = this.readDirectory(u32[8]);
    this.stats.bytesRead = HEADER_BYTES + this.directory.byteLength;
    const cacheTiles = options.cacheTiles ?? DEFAULT_CACHE_TILES;
    this.cache = new TileCache(cacheTiles);
    this.junctions = new JunctionReader(t => this.tilesAt(t), frameNow, cacheTiles * JUNCTION_BYTES_PER_TILE);
  }

  private readDirectory(offset: number): Uint32Array {
    const { nx, ny, sizeBytes } = this.info;
    const length = 4 * (nx * ny + 1);
    if (offset + length > sizeBytes) {
      throw new Error(
        `road graph, byte ${offset}: directory of ${nx} × ${ny} tiles needs ${length} bytes, ${Math.max(0, sizeBytes - offset)} left`,
      );
    }
    const directory = new Uint32Array(aligned(this.source.read(offset, length)));
    for (let t = 0; t + 1 < directory.length; t++) {
      if (directory[t + 1] < directory[t]) {
        throw new Error(
          `road graph: tile ${t} ends at ${directory[t + 1]}, before its start at ${directory[t]}`,
        );
      }
    }
    const end = this.dataOffset + directory[directory.length - 1];
    if (end > sizeBytes) throw new Error(`road graph: tiles end at byte ${end}, the file at ${sizeBytes}`);
    return directory;
  }

  get frame(): LocalFrame {
    return this.frameNow;
  }

  setFrame(frame: LocalFrame): void {
    this.frameNow = frame;
    this.lastEdge = undefined;
    this.junctions.setFrame(frame);
    for (const tile of this.cache.values()) tile.forgetRecords();
  }

  pin(tiles: Iterable<number>): void {
    this.cache.pin(tiles);
  }

  trim(keep: number): void {
    this.cache.trim(keep);
    this.junctions.trim(keep * JUNCTION_BYTES_PER_TILE);
    this.stats.cachedTiles = this.cache.size;
  }

  /** The tile of that number, or undefined when nothing lies there. */
  tile(t: number): Tile | undefined {
    const known = this.cache.get(t);
    if (known || !this.isFilled(t)) return known;
    const start = this.directory[t];
    const length = this.directory[t + 1] - start;
    const tile = new Tile(t, this.source.read(this.dataOffset + start, length));
    this.cache.add(tile);
    this.stats.tileLoads++;
    this.stats.bytesRead += length;
    this.stats.cachedTiles = this.cache.size;
    return tile;
  }

  tileOrThrow(t: number): Tile {
    const tile = this.tile(t);
    if (!tile) throw new RangeError(`empty or missing tile ${t}`);
    return tile;
  }

  /**
   * A tile to take junctions from. One that has to be read brings its neighbours in the file along where they are
   * small: a phone takes as long to read one of them as all, and a long route needs thousands.
   */
  private tilesAt(t: number): Tile[] {
    const first = t - (t % RUN_TILES);
    const end = Math.min(first + RUN_TILES, this.directory.length - 1);
    const start = this.directory[first];
    const length = this.directory[end] - start;
    if (this.cache.get(t) || !this.isFilled(t) || length > RUN_BYTES) return [this.tileOrThrow(t)];
    const bytes = this.source.read(this.dataOffset + start, length);
    const tiles: Tile[] = [];
    for (let i = first; i < end; i++) {
      const block = bytes.subarray(this.directory[i] - start, this.directory[i + 1] - start);
      if (block.length > 0) tiles.push(new Tile(i, block));
    }
    this.stats.tileLoads += tiles.length;
    this.stats.bytesRead += length;
    return tiles;
  }

  private isFilled(t: number): boolean {
    return t >= 0 && t + 1 < this.directory.length && this.directory[t + 1] > this.directory[t];
  }

  edge(id: number): TileEdge {
    return this.lastEdge?.id === id ? this.lastEdge : this.readEdge(id);
  }

  private readEdge(id: number): TileEdge {
    const tile = this.tileOrThrow(idTile(id));
    const edge = tile.edge(id - tile.firstId, this.frame);
    if (!edge) throw new RangeError(`no edge ${id}`);
    this.lastEdge = edge;
    return edge;
  }

  node(id: number): TileNode {
    const tile = this.tileOrThrow(idTile(id));
    const node = tile.node(id - tile.firstId, this.frame);
    if (!node) throw new RangeError(`no node ${id}`);
    return node;
  }

  tilesAround(e: number, n: number, radiusM: number): number[] {
    const southWest = this.frame.toCoordinate(e - radiusM, n - radiusM);
    const northEast = this.frame.toCoordinate(e + radiusM, n + radiusM);
    return this.tilesInBounds(southWest.lon, southWest.lat, northEast.lon, northEast.lat);
  }

  /** The tiles with roads under a box of degrees, row by row from the north-west. */
  tilesInBounds(west: number, south: number, east: number, north: number): number[] {
    const { zoom, x0, y0, nx, ny } = this.info;
    const [xWest, yNorth] = tileXY(west, north, zoom);
    const [xEast, ySouth] = tileXY(east, south, zoom);
    const tiles: number[] = [];
    for (let y = Math.max(Math.floor(yNorth), y0); y <= Math.min(Math.floor(ySouth), y0 + ny - 1); y++) {
      for (let x = Math.max(Math.floor(xWest), x0); x <= Math.min(Math.floor(xEast), x0 + nx - 1); x++) {
        const t = (y - y0) * nx + (x - x0);
        if (this.isFilled(t)) tiles.push(t);
      }
    }
    return tiles;
  }

  /** The number of the tile under a point, with roads or without; −1 outside the region. */
  tileAt(p: LatLon): number {
    const { zoom, x0, y0, nx, ny } = this.info;
    const [x, y] = tileXY(p.lon, p.lat, zoom);
    const column = Math.floor(x) - x0;
    const row = Math.floor(y) - y0;
    return column < 0 || row < 0 || column >= nx || row >= ny ? -1 : row * nx + column;
  }

  edgesNear(e: number, n: number, radiusM: number): NearestPoint<TileEdge>[] {
    // An edge whose box lies clear of the circle's needs no look at its line. One unit of slack on each side
    // keeps an edge that touches the circle in spite of rounding.
    const southWest = this.frame.toCoordinate(e - radiusM, n - radiusM);
    const northEast = this.frame.toCoordinate(e + radiusM, n + radiusM);
    const west = southWest.lon / COORD_SCALE - 1;
    const south = southWest.lat / COORD_SCALE - 1;
    const east = northEast.lon / COORD_SCALE + 1;
    const north = northEast.lat / COORD_SCALE + 1;

    const near: NearestPoint<TileEdge>[] = [];
    const seen = new Set<number>();
    for (const t of this.tilesInBounds(southWest.lon, southWest.lat, northEast.lon, northEast.lat)) {
      const tile = this.tileOrThrow(t);
      const boxes = tile.spatialBoxes(this.tileOfEdge);
      for (let i = 0, b = 0; b < boxes.length; i++, b += 4) {
        if (boxes[b] > east || boxes[b + 1] > north || boxes[b + 2] < west || boxes[b + 3] < south) continue;
        const id = tile.spatial(i);
        if (seen.has(id)) continue;
        seen.add(id);
        const point = closestPoint(this.edge(id), e, n);
        if (point.distanceM <= radiusM) near.push(point);
      }
    }
    return near.sort((a, b) => a.distanceM - b.distanceM);
  }

  /**
   * The junction ahead of a traveller on `edge` in direction `dir`, for those who ask millions of times: the record
   * holds until the next question of this or of `exits`.
   */
  junctionAhead(edge: number, dir: number): Junction {
    return this.junctions.ahead(edge, dir);
  }

  exits(edge: number, dir: number): RoadExit[] {
    return this.junctionAhead(edge, dir).ways.map(way => ({
      edge: way.edge,
      dir: way.dir,
      turnRad: way.turnRad,
      againstOneway: way.againstOneway,
      restricted: way.restricted,
      uTurn: way.uTurn,
    }));
  }
}

/** Number of edges that end at a node. */
export function nodeDegree(node: { degree?: number; edges?: readonly unknown[] }): number {
  return node.degree ?? node.edges?.length ?? 0;
}

/** The bytes in a buffer of their own, so that any typed array fits over them. */
function aligned(bytes: Uint8Array): ArrayBufferLike {
  return bytes.length === bytes.buffer.byteLength ? bytes.buffer : bytes.slice().buffer;
}

function text(buffer: ArrayBufferLike, offset: number, length: number): string {
  return String.fromCharCode(...new Uint8Array(buffer, offset, length));
}
