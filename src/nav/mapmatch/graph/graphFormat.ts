import { rad } from '../../geo/angle';

/**
 * The road-graph file: one binary file per map region, cut into square tiles of the Web Mercator grid so
 * that a phone reads only the roads around the car. Everything is little-endian; coordinates are i32
 * microdegrees, longitude first.
 *
 *   header | tile directory (columns × rows + 1 offsets) | tile blocks
 *
 * A tile block is a short header and six arrays back to back:
 *
 *   nodes | refs (which edges end at a node) | edges | vertices | turn restrictions | edges crossing the tile
 */

export const GRAPH_MAGIC = 'VIVA';
export const GRAPH_FORMAT = 1;

export const HEADER_BYTES = 64;
export const TILE_HEADER_BYTES = 24;
export const NODE_BYTES = 16;
export const REF_BYTES = 8;
export const EDGE_BYTES = 28;
export const VERTEX_BYTES = 8;
export const RESTRICTION_BYTES = 20;
export const SPATIAL_BYTES = 8;

/** Degrees per stored coordinate unit. */
export const COORD_SCALE = 0.000001;

/** A lower number is a more important road. */
export const RoadClass = {
  motorway: 0,
  trunk: 1,
  primary: 2,
  secondary: 3,
  tertiary: 4,
  unclassified: 5,
  residential: 6,
  livingStreet: 7,
  service: 8,
  track: 9,
  road: 10,
} as const;
export type RoadClass = (typeof RoadClass)[keyof typeof RoadClass];

/** The classes by value, as OpenStreetMap's `highway` tag names them. */
export const ROAD_CLASS_NAMES = [
  'motorway',
  'trunk',
  'primary',
  'secondary',
  'tertiary',
  'unclassified',
  'residential',
  'living_street',
  'service',
  'track',
  'road',
] as const;

/** Where an edge may be travelled: both ways, only from its `from` node to its `to` node, or only back. */
export const Oneway = { none: 0, forward: 1, backward: 2 } as const;
export type Oneway = (typeof Oneway)[keyof typeof Oneway];

export const EdgeFlag = {
  link: 1,
  roundabout: 2,
  tunnel: 4,
  bridge: 8,
  private: 16,
  minorService: 32,
  unpaved: 64,
  urban: 128,
  /** A light between two junctions, such as one for pedestrians. */
  signals: 256,
  /** The limit and the bits `urban`, `city`, `bigCity`, `unpaved` and `signals` were filled in. */
  attributes: 512,
  city: 1024,
  bigCity: 2048,
  /** Open only to those who start or end their trip on it. */
  noThrough: 4096,
} as const;

export const NodeFlag = {
  /** The road goes on beyond the file's coverage. */
  boundary: 1,
  deadEnd: 2,
  signals: 4,
  stop: 8,
} as const;

/** `no` forbids one way on; `only` records of one arrival together forbid all others. */
export const RestrictionKind = { no: 1, only: 2 } as const;
export type RestrictionKind = (typeof RestrictionKind)[keyof typeof RestrictionKind];

const IDS_PER_TILE = 65536;

/** Names a node or an edge across tiles. Ids outgrow 32 bits, so they are never taken apart with bit operators. */
export function graphId(tile: number, index: number): number {
  return tile * IDS_PER_TILE + index;
}

export function idTile(id: number): number {
  return Math.floor(id / IDS_PER_TILE);
}

export function idIndex(id: number): number {
  return id % IDS_PER_TILE;
}

/** Fractional column and row of a point in the Web Mercator grid; rows grow southwards. */
export function tileXY(lon: number, lat: number, zoom: number): [x: number, y: number] {
  const phi = rad(lat);
  const size = 2 ** zoom;
  const y = (1 - Math.log(Math.tan(phi) + 1 / Math.cos(phi)) / Math.PI) / 2;
  return [((lon + 180) / 360) * size, y * size];
}
