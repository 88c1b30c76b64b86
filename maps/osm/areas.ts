import { inRing } from '../../src/nav/geo/lines';
import type { Extract, Position } from './extract';

/** Coordinates of a GeoJSON MultiPolygon: polygons of an outer ring and its holes, every ring closed. */
export type Area = Position[][][];

/** The area that a closed way encloses, or null for an open one. */
export function wayArea({ ways }: Extract, way: number): Area | null {
  return ways.isClosed(way) ? [[ways.line(way)]] : null;
}

/** The area of a multipolygon or boundary relation, or null when no ring of it closes within the extract. */
export function relationArea({ ways, relations }: Extract, relation: number): Area | null {
  const lines = { outer: [] as Position[][], inner: [] as Position[][] };
  for (const member of relations.members[relation]) {
    if (member.kind !== 'way' || member.index < 0) continue;
    const line = ways.line(member.index);
    if (line.length > 1) lines[member.role === 'inner' ? 'inner' : 'outer'].push(line);
  }
  const area: Area = joinRings(lines.outer).map(ring => [ring]);
  for (const hole of joinRings(lines.inner)) {
    area.find(([outer]) => inRing(hole[0], outer))?.push(hole);
  }
  return area.length > 0 ? area : null;
}

/** Whether a point lies inside an area and not in one of its holes. */
export function inArea(point: Position, area: Area): boolean {
  return area.some(([outer, ...holes]) => inRing(point, outer) && !holes.some(hole => inRing(point, hole)));
}

/** The middle of the box round some points. */
export function middleOf(points: Position[]): Position {
  const [min, max]: [Position, Position] = [
    [180, 90],
    [-180, -90],
  ];
  for (const point of points) {
    for (const k of [0, 1]) {
      min[k] = Math.min(min[k], point[k]);
      max[k] = Math.max(max[k], point[k]);
    }
  }
  return [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2];
}

/** Joins lines end to end, in either direction, into closed rings; what doesn't close is left out. */
function joinRings(lines: Position[][]): Position[][] {
  const rings: Position[][] = [];
  const rest = new Set(lines);
  for (const first of rest) {
    rest.delete(first);
    const ring = [...first];
    while (!same(ring[0], ring[ring.length - 1])) {
      const end = ring[ring.length - 1];
      const next = [...rest].find(line => same(line[0], end) || same(line[line.length - 1], end));
      if (!next) break;
      rest.delete(next);
      ring.push(...(same(next[0], end) ? next.slice(1) : next.slice(0, -1).reverse()));
    }
    if (ring.length >= 4 && same(ring[0], ring[ring.length - 1])) rings.push(ring);
  }
  return rings;
}

function same(a: Position, b: Position): boolean {
  return a[0] === b[0] && a[1] === b[1];
}
