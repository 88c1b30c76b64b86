import { haversineM } from '../../src/nav/geo/geodesy';

/**
 * An OpenStreetMap extract in flat arrays, small enough to hold a whole oblast. Every node, way and
 * relation is known by its index; `indexOf` finds the index of an OpenStreetMap id.
 */
export interface Extract {
  /** Day of the map data, as in 2024-05-31; null when the extract doesn't tell. */
  date: string | null;
  /** The area that the extract covers; ways may reach past it. */
  bounds: Box;
  nodes: Nodes;
  ways: Ways;
  relations: Relations;
}

/** West, south, east, north in degrees. */
export type Box = readonly [west: number, south: number, east: number, north: number];

/** Longitude and latitude in degrees, as GeoJSON has them. */
export type Position = [lon: number, lat: number];

export function inBox([lon, lat]: Position, [west, south, east, north]: Box): boolean {
  return lon >= west && lon <= east && lat >= south && lat <= north;
}

/** Metres. */
export function distanceM([lonA, latA]: Position, [lonB, latB]: Position): number {
  return haversineM({ lon: lonA, lat: latA }, { lon: lonB, lat: latB });
}

/** Stands in a way's refs for a node that the extract lacks, because the way leaves its area there. */
export const MISSING_NODE = 0xffffffff;

/** The tags of all elements of one kind: element i has the pairs from start[i] to start[i + 1]. */
export interface TagColumns {
  start: Uint32Array;
  /** Key, value, key, value, … as indexes into `texts`. */
  pairs: Uint32Array;
  texts: readonly string[];
}

class Elements {
  constructor(
    /** OpenStreetMap ids, ascending. */
    readonly ids: Float64Array,
    private readonly tagColumns: TagColumns,
  ) {}

  get count(): number {
    return this.ids.length;
  }

  tag(index: number, key: string): string | undefined {
    const { start, pairs, texts } = this.tagColumns;
    for (let p = 2 * start[index]; p < 2 * start[index + 1]; p += 2) {
      if (texts[pairs[p]] === key) return texts[pairs[p + 1]];
    }
    return undefined;
  }

  tags(index: number): Record<string, string> {
    const { start, pairs, texts } = this.tagColumns;
    const tags: Record<string, string> = {};
    for (let p = 2 * start[index]; p < 2 * start[index + 1]; p += 2)
      tags[texts[pairs[p]]] = texts[pairs[p + 1]];
    return tags;
  }

  hasTags(index: number): boolean {
    return this.tagColumns.start[index] < this.tagColumns.start[index + 1];
  }

  /** −1 for an id that the extract lacks. */
  indexOf(id: number): number {
    let low = 0;
    let high = this.ids.length - 1;
    while (low <= high) {
      const middle = (low + high) >>> 1;
      const found = this.ids[middle];
      if (found === id) return middle;
      if (found < id) low = middle + 1;
      else high = middle - 1;
    }
    return -1;
  }
}

export class Nodes extends Elements {
  constructor(
    ids: Float64Array,
    tags: TagColumns,
    /** Microdegrees, as the road graph and the search file store them. */
    readonly lon: Int32Array,
    readonly lat: Int32Array,
  ) {
    super(ids, tags);
  }

  position(index: number): Position {
    return [this.lon[index] / 1e6, this.lat[index] / 1e6];
  }
}

export class Ways extends Elements {
  constructor(
    ids: Float64Array,
    tags: TagColumns,
    /** Way i runs through the nodes refs[first[i]] to refs[first[i + 1] − 1]. */
    readonly first: Uint32Array,
    /** Node indexes, or MISSING_NODE. */
    readonly refs: Uint32Array,
    private readonly nodes: Nodes,
  ) {
    super(ids, tags);
  }

  /** The way's points in order, without the nodes that the extract lacks. */
  line(index: number): Position[] {
    const line: Position[] = [];
    for (let r = this.first[index]; r < this.first[index + 1]; r++) {
      if (this.refs[r] !== MISSING_NODE) line.push(this.nodes.position(this.refs[r]));
    }
    return line;
  }

  /** The way's first point that the extract has. */
  start(index: number): Position | null {
    for (let r = this.first[index]; r < this.first[index + 1]; r++) {
      if (this.refs[r] !== MISSING_NODE) return this.nodes.position(this.refs[r]);
    }
    return null;
  }

  isClosed(index: number): boolean {
    const last = this.first[index + 1] - 1;
    return last - this.first[index] >= 3 && this.refs[this.first[index]] === this.refs[last];
  }
}

export interface Member {
  kind: 'node' | 'way' | 'relation';
  /** Index among the elements of its kind; −1 when the extract lacks it. */
  index: number;
  role: string;
}

export class Relations extends Elements {
  constructor(
    ids: Float64Array,
    tags: TagColumns,
    readonly members: readonly (readonly Member[])[],
  ) {
    super(ids, tags);
  }
}
