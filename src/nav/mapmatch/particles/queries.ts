import { circularSpread, wrap } from '../../geo/angle';
import { atan2, hypot, square } from '../../geo/portableMath';
import type { RoadEdge } from '../graph/graphRecords';
import { Facing } from './facing';
import type { Circle, FilterState } from './filterState';
import type { RoadWeight } from './output';
import { edgeLength, headingAlong, isAgainstOneway, nearerDirection } from './placing';
import { byWeight } from './weights';

/** A place, the way the car faces there, and how far a road may lie and point away from that. */
export interface RoadSearch extends Circle {
  headingRad: number;
  toleranceRad: number;
}

/** The mean pose of all particles that go one way, however far they are strung out. */
export interface DominantPose {
  weight: number;
  e: number;
  n: number;
  spreadM: number;
  headingRad: number;
  headingSpreadRad: number;
}

/** Share of the weight that faces within the tolerance of the heading. */
export function directionShare(
  { cloud: { p } }: FilterState,
  headingRad: number,
  toleranceRad: number,
): number {
  let facing = 0;
  for (let i = 0; i < p.size; i++) {
    if (Math.abs(wrap(p.psi[i] - headingRad)) <= toleranceRad) facing += p.w[i];
  }
  return facing;
}

export function dominantPose(s: FilterState): DominantPose {
  const { config } = s;
  const { p } = s.cloud;
  const all = sumFacing(s, 0, Number.POSITIVE_INFINITY);
  let headingRad = atan2(all.sin, all.cos);
  let sum = all;
  for (let round = 0; round < 2; round++) {
    sum = sumFacing(s, headingRad, config.clusterHeadingRad);
    if (!(sum.weight > 0)) {
      const nowhere = { weight: 0, e: 0, n: 0, spreadM: Number.POSITIVE_INFINITY };
      return { ...nowhere, headingRad, headingSpreadRad: Math.PI };
    }
    headingRad = atan2(sum.sin, sum.cos);
  }
  const e = sum.e / sum.weight;
  const n = sum.n / sum.weight;
  let squares = 0;
  for (let i = 0; i < p.size; i++) {
    if (Math.abs(wrap(p.psi[i] - headingRad)) > config.clusterHeadingRad) continue;
    squares += p.w[i] * (square(p.e[i] - e) + square(p.n[i] - n));
  }
  return {
    weight: sum.weight,
    e,
    n,
    spreadM: Math.sqrt(squares / sum.weight),
    headingRad: wrap(headingRad),
    headingSpreadRad: circularSpread(hypot(sum.sin, sum.cos) / sum.weight),
  };
}

function sumFacing({ cloud: { p } }: FilterState, headingRad: number, toleranceRad: number) {
  const sum = { weight: 0, e: 0, n: 0, sin: 0, cos: 0 };
  const facing = new Facing();
  for (let i = 0; i < p.size; i++) {
    if (Math.abs(wrap(p.psi[i] - headingRad)) > toleranceRad) continue;
    const w = p.w[i];
    facing.turnTo(p.psi[i]);
    sum.weight += w;
    sum.e += w * p.e[i];
    sum.n += w * p.n[i];
    sum.sin += w * facing.sin;
    sum.cos += w * facing.cos;
  }
  return sum;
}

/** How straight a road must be round a particle: every stretch within `windowM` either way points its way. */
export interface Straightness {
  windowM: number;
  toleranceRad: number;
}

/** Weight of the particles on straight road. */
export function straightRoadWeight(s: FilterState, straightness: Straightness): number {
  const { graph } = s;
  const { p } = s.cloud;
  let sum = 0;
  for (let i = 0; i < p.size; i++) {
    if (p.offRoad[i] === 0 && isStraightAround(s, i, graph.edge(p.edge[i]), straightness)) {
      sum += p.w[i];
    }
  }
  return sum;
}

function isStraightAround(
  { cloud: { p } }: FilterState,
  i: number,
  edge: RoadEdge,
  straightness: Straightness,
): boolean {
  const { xy, cum } = edge;
  const { windowM, toleranceRad } = straightness;
  const drawn = headingAlong(p.psi[i], p.dir[i]);
  for (let k = 0; k + 1 < cum.length; k++) {
    if (cum[k + 1] <= cum[k] || cum[k + 1] < p.offset[i] - windowM) continue;
    if (cum[k] > p.offset[i] + windowM) return true;
    const heading = atan2(xy[2 * k + 2] - xy[2 * k], xy[2 * k + 3] - xy[2 * k + 1]);
    if (Math.abs(wrap(heading - drawn)) > toleranceRad) return false;
  }
  return true;
}

export interface RoadHeading {
  headingRad: number;
  spreadRad: number;
  /** Share of the whole cloud's weight that this heading rests on. */
  share: number;
}

/** The heading of the straight roads under the particles in the circle, away from the ends of their edges. */
export function roadHeading(
  s: FilterState,
  where: Circle & Straightness & { nodeMarginM: number },
): RoadHeading | null {
  const { graph } = s;
  const { p } = s.cloud;
  let weight = 0;
  let facingE = 0;
  let facingN = 0;
  const facing = new Facing();
  for (let i = 0; i < p.size; i++) {
    if (p.offRoad[i] === 1) continue;
    if (square(p.e[i] - where.e) + square(p.n[i] - where.n) > square(where.radiusM)) continue;
    const edge = graph.edge(p.edge[i]);
    const endM = edgeLength(edge) - where.nodeMarginM;
    if (p.offset[i] < where.nodeMarginM || p.offset[i] > endM) continue;
    if (!isStraightAround(s, i, edge, where)) continue;
    const w = p.w[i];
    facing.turnTo(p.psi[i]);
    weight += w;
    facingE += w * facing.sin;
    facingN += w * facing.cos;
  }
  if (!(weight > 0)) return null;
  return {
    headingRad: wrap(atan2(facingE, facingN)),
    spreadRad: circularSpread(hypot(facingE, facingN) / weight),
    share: weight,
  };
}

/** The cloud by directed edge, heaviest first; beyond `most` entries the rest is summed into the last one. */
export function roadWeights({ cloud: { p, isActive } }: FilterState, most: number): RoadWeight[] {
  if (!isActive) return [];
  const groups = new Map<number, { edge: number | null; dir: number; weight: number; offset: number }>();
  let group = { edge: null as number | null, dir: 0, weight: 0, offset: 0 };
  let groupKey = Number.NaN;
  for (let i = 0; i < p.size; i++) {
    const onRoad = p.offRoad[i] === 0;
    const key = onRoad ? p.edge[i] * 2 + (p.dir[i] === 1 ? 1 : 0) : -1;
    // Neighbours in the cloud mostly stem from one particle, and are on one road.
    if (key !== groupKey) {
      groupKey = key;
      group = groups.get(key) ?? { edge: onRoad ? p.edge[i] : null, dir: p.dir[i], weight: 0, offset: 0 };
      groups.set(key, group);
    }
    const w = p.w[i];
    group.weight += w;
    group.offset += w * p.offset[i];
  }
  const list = [...groups.values()].sort((a, b) => b.weight - a.weight);
  const shown = list.length > most ? list.slice(0, most - 1) : list;
  const roads: RoadWeight[] = shown.map(({ edge, dir, weight, offset }) =>
    edge === null ? { edge, weight } : { edge, dir, alongM: offset / weight, weight },
  );
  if (list.length > most) {
    const rest = list.slice(most - 1).reduce((sum, group) => sum + group.weight, 0);
    roads.push({ edge: null, weight: rest });
  }
  return roads;
}

export interface NearestRoad {
  e: number;
  n: number;
  headingRad: number;
  edge: number;
  distanceM: number;
}

/**
 * The nearest road that the car may be driving on as it faces. A preferred edge is answered instead while it
 * lies no more than `slackM` farther, so that the dot does not hop between parallels.
 */
export function nearestRoad(
  s: FilterState,
  where: RoadSearch,
  prefer: { edge: number; slackM: number } | null,
): NearestRoad | null {
  let first: NearestRoad | null = null;
  for (const { edge, e, n, distanceM, headingRad: drawn } of s.graph.edgesNear(
    where.e,
    where.n,
    where.radiusM,
  )) {
    if (first && (!prefer || distanceM > first.distanceM + prefer.slackM)) break;
    const dir = nearerDirection(drawn, where.headingRad);
    const headingRad = wrap(headingAlong(drawn, dir));
    if (isAgainstOneway(edge, dir)) continue;
    if (Math.abs(wrap(headingRad - where.headingRad)) > where.toleranceRad) continue;
    const road = { e, n, headingRad, edge: edge.id, distanceM };
    if (edge.id === prefer?.edge) return road;
    first ??= road;
  }
  return first;
}

export interface RoadsAround {
  nearestM: number;
  /** Whether the nearest road runs the way the car faces, or right against it. */
  nearestFits: boolean;
  /** Distance of the nearest road that does. */
  fittingM: number;
}

export function roadsAround(s: FilterState, where: RoadSearch): RoadsAround {
  const roads = s.graph.edgesNear(where.e, where.n, where.radiusM);
  const fits = ({ headingRad }: { headingRad: number }) => {
    const turn = Math.abs(wrap(headingRad - where.headingRad));
    return Math.min(turn, Math.PI - turn) <= where.toleranceRad;
  };
  return {
    nearestM: roads[0]?.distanceM ?? Number.POSITIVE_INFINITY,
    nearestFits: roads.length > 0 && fits(roads[0]),
    fittingM: roads.find(fits)?.distanceM ?? Number.POSITIVE_INFINITY,
  };
}

export interface ParticleView {
  e: number;
  n: number;
  w: number;
  offRoad: boolean;
}

/** The heaviest particles, heaviest first. */
export function heaviestParticles({ cloud: { p } }: FilterState, most: number): ParticleView[] {
  const chosen = byWeight(p).subarray(0, Math.min(most, p.size));
  return Array.from(chosen, i => ({
    e: p.e[i],
    n: p.n[i],
    w: p.w[i],
    offRoad: p.offRoad[i] === 1,
  }));
}
