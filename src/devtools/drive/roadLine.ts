import { rad, wrapAngle } from '../../nav/geo/angle';
import { type LatLon, LocalFrame } from '../../nav/geo/frame';
import { geometryLength, type TileEdge } from '../../nav/mapmatch/graph/edge';
import { EdgeFlag, Oneway } from '../../nav/mapmatch/graph/graphFormat';
import type { NearestPoint, RoadExit } from '../../nav/mapmatch/graph/graphRecords';
import type { TiledRoadGraph } from '../../nav/mapmatch/graph/roadGraph';

/** A place on a road, and the way it is driven there. */
export interface RoadSpot {
  /** Graph id. */
  edge: number;
  /** 1 along the edge's drawing direction, −1 against it. */
  dir: 1 | -1;
  /** From the edge's first vertex, along its geometry. */
  alongM: number;
}

/** Where a line enters an edge. */
export interface RoadStretch extends RoadSpot {
  /** The index of its first point in the line. */
  firstPoint: number;
}

export interface RoadLine {
  points: LatLon[];
  /** Stretches in driving order. */
  stretches: RoadStretch[];
  /** There is no way on. */
  ends: boolean;
}

const ROAD_SNAP_M = 40;
const MAX_STRETCHES = 400;
/** What a road must be nearer by, to be taken in spite of pointing elsewhere or leading into a yard. */
const COST_M = { perRad: 20, yard: 25 };

/** Turning back at a dead end: metres, and the arcs with their angles from the right-hand side, in degrees. */
const LOOP_RADIUS_M = 6;
const LOOP_STEP_DEG = 10;
const LOOP_ARCS = [
  { centre: [1, 0], from: 180, to: 120 },
  { centre: [0, Math.sqrt(3)], from: -60, to: 240 },
  { centre: [-1, 0], from: 60, to: 0 },
] as const;
const LOOP_M = ((60 + 300 + 60) / 180) * Math.PI * LOOP_RADIUS_M;

/** The road that a car at that point is most likely on, in a direction that may be driven; null without any. */
export function roadUnder(graph: TiledRoadGraph, point: LatLon, headingRad?: number): RoadSpot | null {
  let best: { spot: RoadSpot; costM: number } | null = null;
  for (const near of graph.edgesNear(...graph.frame.toEnu(point), ROAD_SNAP_M)) {
    const { edge, distanceM, alongM } = near;
    const dir = directionOn(near, headingRad);
    if (dir === null) continue;
    const drivenRad = near.headingRad + (dir === 1 ? 0 : Math.PI);
    const offRad = headingRad === undefined ? 0 : Math.abs(wrapAngle(headingRad - drivenRad));
    const costM = distanceM + (isYard(edge) ? COST_M.yard : 0) + COST_M.perRad * offRad;
    if (!best || costM < best.costM) best = { spot: { edge: edge.id, dir, alongM }, costM };
  }
  return best?.spot ?? null;
}

/** Null where the heading goes against a one-way. */
function directionOn(
  { edge, headingRad: drawnRad }: NearestPoint<TileEdge>,
  headingRad?: number,
): 1 | -1 | null {
  if (headingRad === undefined) return edge.oneway === Oneway.backward ? -1 : 1;
  const dir = Math.cos(headingRad - drawnRad) >= 0 ? 1 : -1;
  return edge.oneway === (dir === 1 ? Oneway.backward : Oneway.forward) ? null : dir;
}

const isYard = ({ flags }: Pick<TileEdge, 'flags'>) =>
  (flags & (EdgeFlag.private | EdgeFlag.minorService)) !== 0;

/** The straightest lawful way on at the end of an edge, through yards or back only where nothing else is left. */
export function straightOn(graph: TiledRoadGraph, { edge, dir }: Omit<RoadSpot, 'alongM'>): RoadExit | null {
  const open = graph.exits(edge, dir).filter(exit => !exit.againstOneway && !exit.restricted);
  const onward = open.filter(exit => !exit.uTurn);
  const streets = onward.filter(exit => !isYard(graph.edge(exit.edge)));
  const choice = streets.length > 0 ? streets : onward;
  const [straightest] = choice.toSorted((a, b) => Math.abs(a.turnRad) - Math.abs(b.turnRad));
  return straightest ?? open[0] ?? null;
}

/** At least that many metres of road from a spot on, straight through junctions, where there are as many. */
export function roadLine(graph: TiledRoadGraph, from: RoadSpot, lengthM: number): RoadLine {
  const points: LatLon[] = [];
  const stretches: RoadStretch[] = [];
  let spot = from;
  for (let coveredM = 0; ; ) {
    const edge = graph.edge(spot.edge);
    // Two stretches share the point of the junction between them.
    stretches.push({ ...spot, firstPoint: Math.max(0, points.length - 1) });
    for (const point of edgePoints(edge, spot)) {
      const last = points.at(-1);
      if (last?.lat !== point.lat || last.lon !== point.lon) points.push(point);
    }
    coveredM += spot.dir === 1 ? geometryLength(edge) - spot.alongM : spot.alongM;
    if (coveredM >= lengthM || stretches.length >= MAX_STRETCHES) return { points, stretches, ends: false };

    const exit = straightOn(graph, spot);
    if (!exit) return { points, stretches, ends: true };
    if (exit.uTurn) {
      points.push(...turnBack(points));
      coveredM += LOOP_M;
    }
    const alongM = exit.dir === 1 ? 0 : geometryLength(graph.edge(exit.edge));
    spot = { edge: exit.edge, dir: exit.dir, alongM };
  }
}

/** Points from the spot to the end of the edge. */
function edgePoints({ lonLat, cum }: TileEdge, { dir, alongM }: RoadSpot): LatLon[] {
  const vertices = Array.from(cum, (m, i) => ({ m, point: { lat: lonLat[2 * i + 1], lon: lonLat[2 * i] } }));
  const end = Math.max(
    1,
    vertices.findIndex(({ m }, i) => i > 0 && (m >= alongM || i === vertices.length - 1)),
  );
  const [a, b = a] = vertices.slice(end - 1, end + 1);
  const share = b.m > a.m ? Math.min(Math.max((alongM - a.m) / (b.m - a.m), 0), 1) : 0;
  const rest =
    dir === 1 ? vertices.filter(({ m }) => m > alongM) : vertices.filter(({ m }) => m < alongM).toReversed();
  return [between(a.point, b.point, share), ...rest.map(({ point }) => point)];
}

/** The ends themselves for 0 and 1: a rounded copy would make a stretch of its own. */
function between(a: LatLon, b: LatLon, share: number): LatLon {
  if (share === 0) return a;
  if (share === 1) return b;
  return { lat: a.lat + share * (b.lat - a.lat), lon: a.lon + share * (b.lon - a.lon) };
}

/** A loop that leads from the last point back to it, facing the other way. */
function turnBack(points: readonly LatLon[]): LatLon[] {
  const [before, last] = points.slice(-2);
  if (!last) return [];
  const frame = new LocalFrame(last);
  const [east, north] = frame.toEnu(before);
  const heading = Math.atan2(-east, -north);
  const loop = LOOP_ARCS.flatMap(({ centre, from, to }) => {
    const steps = Math.abs(to - from) / LOOP_STEP_DEG;
    return Array.from({ length: steps }, (_, i) => {
      const angle = rad(from + ((i + 1) / steps) * (to - from));
      const right = LOOP_RADIUS_M * (centre[0] + Math.cos(angle));
      const ahead = LOOP_RADIUS_M * (centre[1] + Math.sin(angle));
      return frame.toCoordinate(
        right * Math.cos(heading) + ahead * Math.sin(heading),
        ahead * Math.cos(heading) - right * Math.sin(heading),
      );
    });
  });
  return [...loop.slice(0, -1), last];
}

/** Where on the roads a distance along a line falls; `alongTo` gives the metres along at each of its points. */
export function spotOnLine(
  graph: TiledRoadGraph,
  { stretches }: Pick<RoadLine, 'stretches'>,
  { alongM, alongTo }: { alongM: number; alongTo(index: number): number },
): RoadSpot {
  const next = stretches.findIndex(({ firstPoint }) => alongTo(firstPoint) > alongM);
  const stretch = stretches.at(next < 0 ? -1 : Math.max(0, next - 1))!;
  const { edge, dir } = stretch;
  const onEdgeM = stretch.alongM + dir * (alongM - alongTo(stretch.firstPoint));
  return { edge, dir, alongM: Math.min(Math.max(onEdgeM, 0), geometryLength(graph.edge(edge))) };
}
