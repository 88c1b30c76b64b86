import { wrap } from '../../geo/angle';
import { atan2 } from '../../geo/portableMath';
import { Oneway } from '../graph/graphFormat';
import type { RoadEdge } from '../graph/graphRecords';
import type { Particles } from './particles';

export function edgeLength({ cum }: RoadEdge): number {
  return cum[cum.length - 1];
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

/**
 * The straight stretch of road under the last particle, with what all particles on it share: most of a cloud lies on a
 * few stretches, one particle after the other.
 */
class Stretch {
  private edge: RoadEdge | null = null;
  fromM = Number.NaN;
  lengthM = Number.NaN;
  private toM = Number.NaN;
  e = Number.NaN;
  n = Number.NaN;
  de = Number.NaN;
  dn = Number.NaN;
  /** As drawn, and against that. */
  forth = Number.NaN;
  back = Number.NaN;

  isUnder(edge: RoadEdge, offset: number): boolean {
    return edge === this.edge && offset >= this.fromM && offset < this.toM;
  }

  moveTo(edge: RoadEdge, offset: number): void {
    const { xy, cum } = edge;
    const last = cum.length - 2;
    let k = 0;
    let above = last + 1;
    while (above - k > 1) {
      const middle = (k + above) >> 1;
      if (cum[middle] <= offset) k = middle;
      else above = middle;
    }
    while (k < last && cum[k + 1] <= cum[k]) k++;
    this.edge = edge;
    this.fromM = cum[k];
    this.toM = cum[k + 1];
    this.lengthM = cum[k + 1] - cum[k];
    this.e = xy[2 * k];
    this.n = xy[2 * k + 1];
    this.de = xy[2 * k + 2] - this.e;
    this.dn = xy[2 * k + 3] - this.n;
    this.forth = atan2(this.de, this.dn);
    this.back = this.forth + Math.PI;
  }
}

const stretch = new Stretch();

/** Position and heading from the particle's offset and direction on its edge. */
export function alignToRoad(p: Particles, i: number, edge: RoadEdge): void {
  const offset = p.offset[i];
  if (!stretch.isUnder(edge, offset)) stretch.moveTo(edge, offset);
  const { fromM, lengthM, e, n, de, dn, forth, back } = stretch;
  const psi = p.psi[i];
  if (lengthM > 0) {
    const share = (offset - fromM) / lengthM;
    p.e[i] = e + share * de;
    p.n[i] = n + share * dn;
    face(p, i, p.dir[i] === 1 ? forth : back);
  } else {
    // A road of no length has no heading.
    p.e[i] = e;
    p.n[i] = n;
    face(p, i, headingAlong(psi, p.dir[i]));
  }
}

function face(p: Particles, i: number, heading: number): void {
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
