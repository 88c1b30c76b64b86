import { wrap } from '../../../../nav/geo/angle';
import { atan2, clamp, cos, sin } from '../../../../nav/geo/portableMath';
import type { RoadEdge, RoadGraph } from '../../../../nav/mapmatch/graph/graphRecords';
import type { TurnTrackerConfig } from './trackerConfig';

/** What a weight was given or taken for; the ledger sums it up for whoever studies a drive. */
export type Cause =
  | 'seed'
  | 'free'
  | 'overrun'
  | 'fork'
  | 'nodeBend'
  | 'heading'
  | 'rejoin'
  | 'roadBend'
  | 'snapDist'
  | 'snapVague'
  | 'snapTurn'
  | 'fix'
  | 'reloc';

export type Ledger = Partial<Record<Cause, number>>;

/** One place where the car may be. Angles are clockwise from north. */
export interface Hypothesis {
  /** Null off the roads: then the place is (fe, fn). */
  edge: RoadEdge | null;
  /** Travel along the edge as it was drawn (1) or against (−1). */
  dir: number;
  /** Metres from the edge's first vertex, whatever the direction. */
  offset: number;
  fe: number;
  fn: number;
  /** Variance of the place along the road, its covariance with the scale, and the scale's variance. */
  pss: number;
  psk: number;
  pkk: number;
  /** Road metres per measured metre. */
  k: number;
  /** The car's heading is the gyro's plus this. */
  theta: number;
  /** Logarithm of the weight. */
  logW: number;
  ledger: Ledger;
  /** Road metres driven since the start, and when the heading is next compared. */
  drivenM: number;
  nextHeadingM: number;
  /** Driven past the end of a road without a way on. The place stays at that end. */
  overrunM: number;
}

/** What all steps of the tracker work with. */
export interface TrackerContext {
  graph: Pick<RoadGraph, 'edge' | 'edgesNear' | 'exits' | 'node'>;
  config: TurnTrackerConfig;
  /** Heading of the gyro now. */
  psi: number;
}

export interface Place {
  e: number;
  n: number;
  heading: number;
}

export function copyOf(h: Hypothesis): Hypothesis {
  return { ...h, ledger: { ...h.ledger } };
}

export function credit(h: Hypothesis, cause: Cause, logWeight: number): void {
  h.logW += logWeight;
  h.ledger[cause] = (h.ledger[cause] ?? 0) + logWeight;
}

export function edgeLen({ cum }: RoadEdge): number {
  return cum[cum.length - 1];
}

/** Road left in the direction of travel. */
export function roomAhead({ edge, dir, offset }: Hypothesis): number {
  return dir === 1 ? edgeLen(edge!) - offset : offset;
}

/** Puts a hypothesis at the beginning of a way. */
export function enter(h: Hypothesis, edge: RoadEdge, dir: number): void {
  h.edge = edge;
  h.dir = dir;
  h.offset = dir === 1 ? 0 : edgeLen(edge);
}

export function position(h: Hypothesis, psi: number): Place {
  if (!h.edge) return { e: h.fe, n: h.fn, heading: wrap(psi + h.theta) };
  return placeOn(h.edge, h.dir, h.offset);
}

export function placeOn({ xy, cum }: RoadEdge, dir: number, offset: number): Place {
  const last = cum.length - 2;
  const at = clamp(offset, 0, cum[last + 1]);
  let i = 0;
  while (i < last && cum[i + 1] < at) i++;
  const length = cum[i + 1] - cum[i];
  const share = length > 0 ? (at - cum[i]) / length : 0;
  const e = xy[2 * i] + share * (xy[2 * i + 2] - xy[2 * i]);
  const n = xy[2 * i + 1] + share * (xy[2 * i + 3] - xy[2 * i + 1]);
  while (i < last && cum[i + 1] === cum[i]) i++; // a stretch without length has no heading
  const heading = atan2(xy[2 * i + 2] - xy[2 * i], xy[2 * i + 3] - xy[2 * i + 1]);
  return { e, n, heading: dir === 1 ? heading : wrap(heading + Math.PI) };
}

/** How far (e, n) lies ahead of a place, and how far to its left. */
export function offsetsFrom(place: Place, e: number, n: number): { along: number; across: number } {
  const [s, c] = [sin(place.heading), cos(place.heading)];
  return {
    along: (e - place.e) * s + (n - place.n) * c,
    across: (n - place.n) * s - (e - place.e) * c,
  };
}
