/** The line of a road in metres: what all measuring along a road needs. */
export interface RoadLine {
  /** East and north of each vertex in turn. */
  readonly xy: ArrayLike<number>;
  /** Length of the line from its first vertex to each vertex. */
  readonly cum: ArrayLike<number>;
  /** Headings of the first and last stretch, kept here once somebody asked for them. */
  startHeadingRad?: number;
  endHeadingRad?: number;
}

/**
 * A stretch of road between two nodes. Places on it are metres from its `from` end; travel is +1 from `from`
 * to `to`, −1 against. Elements are told apart by id: a record may be made again at any time.
 */
export interface RoadEdge extends RoadLine {
  readonly id: number;
  readonly from: number;
  readonly to: number;
  /** `RoadClass` */
  readonly cls: number;
  /** `Oneway` */
  readonly oneway: number;
  /** `EdgeFlag` bits */
  readonly flags: number;
}

export interface RoadNode {
  readonly id: number;
  /** `NodeFlag` bits */
  readonly flags: number;
  readonly degree?: number;
  readonly edges: readonly EdgeEnd[];
}

/** An edge that touches a node: with its `from` end (0) or its `to` end (1). */
export interface EdgeEnd {
  edge: number;
  end: 0 | 1;
}

/** One way on at a node, whether allowed or not. */
export interface RoadExit {
  edge: number;
  dir: 1 | -1;
  /** Turn from the heading of arrival to that of departure, positive to the right. */
  turnRad: number;
  againstOneway: boolean;
  /** Forbidden by a turn restriction. */
  restricted: boolean;
  /** Back along the edge of arrival. */
  uTurn: boolean;
}

export interface NearestPoint<Edge extends RoadLine = RoadEdge> {
  edge: Edge;
  distanceM: number;
  alongM: number;
  e: number;
  n: number;
  /** Heading of the road there, in the direction in which the edge was drawn. */
  headingRad: number;
}

/** What the map matcher asks of a road graph, whether it lies in a file or in memory. */
export interface RoadGraph {
  /** The nearest point of every edge within the radius, nearest first. */
  edgesNear(e: number, n: number, radiusM: number): NearestPoint[];
  edge(id: number): RoadEdge;
  node(id: number): RoadNode;
  /** The ways on at the node ahead of a traveller on `edge` in direction `dir`. */
  exits(edge: number, dir: number): RoadExit[];
  tilesAround(e: number, n: number, radiusM: number): number[];
  /** Keeps exactly these tiles in memory, whatever else is read. */
  pin(tiles: Iterable<number>): void;
}
