import type { LineString, MultiLineString } from 'geojson';
import { type Area, inArea } from '../osm/areas';
import type { Box, Position } from '../osm/extract';
import { clipper, ringArea } from './clipper';

/** A piece of coast that enters the box and leaves it, with both places on the box's edge. */
interface Crossing {
  line: Position[];
  enters: number;
  leaves: number;
}

/**
 * The area within a box that lies to the right of some lines. Coastlines have the sea there, and the land when
 * they are turned round. Where a line leaves the box, the area's edge follows that of the box clockwise to the
 * next line.
 */
export function areaRightOf(coastlines: Position[][], box: Box): Area {
  const edge = new Edge(box);
  const clip = clipper(box);
  const shores: Position[][] = [];
  const islands: Position[][] = [];
  const crossings: Crossing[] = [];
  for (const coast of joinCoast(coastlines)) {
    const inside = clip({ type: 'LineString', coordinates: coast }) as LineString | MultiLineString | null;
    if (!inside) continue;
    const pieces = inside.type === 'LineString' ? [inside.coordinates] : inside.coordinates;
    for (const line of pieces as Position[][]) {
      if (isRing(line)) (ringArea(line) > 0 ? islands : shores).push(line);
      const [enters, leaves] = [edge.placeOf(line[0]), edge.placeOf(line[line.length - 1])];
      // A coast that ends inside the box is one that the extract lacks the rest of.
      if (enters !== null && leaves !== null) crossings.push({ line, enters, leaves });
    }
  }
  shores.push(...closeAlongEdge(crossings, edge));
  if (shores.length === 0 && islands.length > 0) shores.push(edge.whole());
  const sea: Area = shores.map(shore => [shore]);
  for (const island of islands) sea.find(([shore]) => inArea(island[0], [[shore]]))?.push(island);
  return sea;
}

function closeAlongEdge(crossings: Crossing[], edge: Edge): Position[][] {
  const rest = new Set(crossings);
  const rings: Position[][] = [];
  for (const first of rest) {
    const ring: Position[] = [];
    let at = first;
    do {
      rest.delete(at);
      ring.push(...at.line);
      const { leaves } = at;
      const ahead = [...rest, first].sort((a, b) => edge.way(leaves, a.enters) - edge.way(leaves, b.enters));
      at = ahead[0];
      ring.push(...edge.cornersBetween(leaves, at.enters));
    } while (at !== first);
    rings.push([...ring, ring[0]]);
  }
  return rings;
}

/** The edge of a box, measured clockwise from its north-western corner. */
class Edge {
  private readonly corners: { position: Position; place: number }[];
  private readonly length: number;

  constructor(private readonly box: Box) {
    const [west, south, east, north] = box;
    const [width, height] = [east - west, north - south];
    this.length = 2 * (width + height);
    this.corners = [
      { position: [west, north], place: 0 },
      { position: [east, north], place: width },
      { position: [east, south], place: width + height },
      { position: [west, south], place: 2 * width + height },
    ];
  }

  /** Null for a point inside the box. */
  placeOf([lon, lat]: Position): number | null {
    const [west, south, east, north] = this.box;
    const [, northEast, southEast, southWest] = this.corners;
    if (lat === north) return lon - west;
    if (lon === east) return northEast.place + north - lat;
    if (lat === south) return southEast.place + east - lon;
    if (lon === west) return southWest.place + lat - south;
    return null;
  }

  /** How far it is clockwise from one place to another. */
  way(from: number, to: number): number {
    return (to - from + this.length) % this.length;
  }

  cornersBetween(from: number, to: number): Position[] {
    return this.corners
      .filter(({ place }) => this.way(from, place) < this.way(from, to))
      .sort((a, b) => this.way(from, a.place) - this.way(from, b.place))
      .map(({ position }) => position);
  }

  whole(): Position[] {
    const positions = this.corners.map(({ position }) => position);
    return [...positions, positions[0]];
  }
}

/** Joins coastlines end to start, which keeps their direction. */
function joinCoast(lines: Position[][]): Position[][] {
  const byStart = new Map(lines.map(line => [String(line[0]), line]));
  const ends = new Set(lines.map(line => String(line[line.length - 1])));
  const joined: Position[][] = [];
  // Open coasts first, from their beginnings; what is left then are rings.
  for (const first of [...lines].sort(
    (a, b) => Number(ends.has(String(a[0]))) - Number(ends.has(String(b[0]))),
  )) {
    if (!byStart.delete(String(first[0]))) continue;
    const coast = [...first];
    for (;;) {
      const end = String(coast[coast.length - 1]);
      const next = byStart.get(end);
      if (!next) break;
      byStart.delete(end);
      coast.push(...next.slice(1));
    }
    joined.push(coast);
  }
  return joined;
}

function isRing(line: Position[]): boolean {
  return String(line[0]) === String(line[line.length - 1]);
}
