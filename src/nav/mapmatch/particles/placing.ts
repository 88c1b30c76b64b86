import { wrap } from '../../geo/angle';
import { atan2 } from '../../geo/portableMath';
import { Oneway } from '../graph/graphFormat';
import type { RoadEdge } from '../graph/graphRecords';
import type { Particles } from './store';

export function edgeLength(edge: RoadEdge): number {
  return edge.cum[edge.cum.length - 1];
}

export function isAgainstOneway(edge: RoadEdge, dir: number): boolean {
  return edge.oneway === (dir === 1 ? Oneway.backward : Oneway.forward);
}

/** A place on a road and the way the car faces there. */
export interface RoadPlace {
  edge: RoadEdge;
  dir: number;
  offset: number;
}

export function putOnRoad(p: Particles, i: number, place: RoadPlace): void {
  p.offRoad[i] = 0;
  p.edge[i] = place.edge.id;
  p.dir[i] = place.dir;
  p.offset[i] = place.offset;
  alignToRoad(p, i, place.edge);
}

/** The last direction asked for: most of a cloud lies on a few stretches of road, one particle after the other. */
const asked = { de: 0, dn: 1, rad: 0 };

function directionOf(de: number, dn: number): number {
  if (de !== asked.de || dn !== asked.dn) {
    asked.de = de;
    asked.dn = dn;
    asked.rad = atan2(de, dn);
  }
  return asked.rad;
}

/** Position and heading from the particle's offset and direction on its edge. */
export function alignToRoad(p: Particles, i: number, edge: RoadEdge): void {
  const { xy, cum } = edge;
  const offset = p.offset[i];
  const last = cum.length - 2;
  let k = 0;
  let above = last + 1;
  while (above - k > 1) {
    const middle = (k + above) >> 1;
    if (cum[middle] <= offset) k = middle;
    else above = middle;
  }
  while (k < last && cum[k + 1] <= cum[k]) k++;

  const length = cum[k + 1] - cum[k];
  let drawn = p.psi[i];
  p.e[i] = xy[2 * k];
  p.n[i] = xy[2 * k + 1];
  if (length > 0) {
    const de = xy[2 * k + 2] - xy[2 * k];
    const dn = xy[2 * k + 3] - xy[2 * k + 1];
    const share = (offset - cum[k]) / length;
    p.e[i] += share * de;
    p.n[i] += share * dn;
    drawn = directionOf(de, dn);
  }
  const heading = p.dir[i] === 1 ? drawn : drawn + Math.PI;
  p.roadTurn[i] += wrap(heading - p.psi[i]);
  p.psi[i] = wrap(heading);
}

/** The direction on a road that is closer to the heading. */
export function nearerDirection(roadHeadingRad: number, headingRad: number): 1 | -1 {
  return Math.abs(wrap(roadHeadingRad - headingRad)) <= Math.PI / 2 ? 1 : -1;
}

export function headingAlong(roadHeadingRad: number, dir: number): number {
  return dir === 1 ? roadHeadingRad : roadHeadingRad + Math.PI;
}
