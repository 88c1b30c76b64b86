import { circularSpread, wrap } from '../../geo/angle';
import { atan2, hypot } from '../../geo/portableMath';
import { Facing } from './facing';
import type { Cluster } from './filterOutput';
import type { FilterState } from './filterState';
import type { Particles } from './particles';
import { byWeight } from './weights';

/** What little weight remains once this much is in clusters is of no use to anyone. */
const ENOUGH = 0.9999;

/** Slots of particles that are in no cluster yet, and of those in the one that grows. */
let rest = new Int32Array(0);
let members = new Int32Array(0);

/** The cloud as clusters, heaviest first. Each grows round the heaviest particle that is still left. */
export function findClusters(s: FilterState): Cluster[] {
  const { clusterRadiusM, clusterHeadingRad, maxClusters } = s.config;
  const { e, n, psi } = s.cloud.p;
  const radius2 = clusterRadiusM * clusterRadiusM;
  if (rest.length < s.cloud.p.size) {
    rest = new Int32Array(s.cloud.p.size);
    members = new Int32Array(s.cloud.p.size);
  }
  rest.set(byWeight(s.cloud.p));
  const clusters: Cluster[] = [];
  let left = s.cloud.p.size;
  let gathered = 0;
  while (left > 0 && clusters.length < maxClusters && gathered < ENOUGH) {
    const seed = rest[0];
    let joined = 0;
    let kept = 0;
    for (let k = 0; k < left; k++) {
      const i = rest[k];
      const de = e[i] - e[seed];
      const dn = n[i] - n[seed];
      const joins = de * de + dn * dn <= radius2 && Math.abs(wrap(psi[i] - psi[seed])) <= clusterHeadingRad;
      if (joins) members[joined++] = i;
      else rest[kept++] = i;
    }
    // A seed without a place is near to nothing, not even to itself: it must not come up for ever.
    if (joined === 0) break;
    left = kept;
    const cluster = summarize(s.cloud.p, members, joined);
    if (!(cluster.weight > 0)) break;
    clusters.push(cluster);
    gathered += cluster.weight;
  }
  return clusters.sort((a, b) => b.weight - a.weight);
}

function summarize(p: Particles, members: Int32Array, count: number): Cluster {
  let weight = 0;
  let sumE = 0;
  let sumN = 0;
  let facingE = 0;
  let facingN = 0;
  const facing = new Facing();
  for (let k = 0; k < count; k++) {
    const i = members[k];
    const w = p.w[i];
    facing.turnTo(p.psi[i]);
    weight += w;
    sumE += w * p.e[i];
    sumN += w * p.n[i];
    facingE += w * facing.sin;
    facingN += w * facing.cos;
  }
  const e = sumE / weight;
  const n = sumN / weight;
  let ee = 0;
  let en = 0;
  let nn = 0;
  for (let k = 0; k < count; k++) {
    const i = members[k];
    const w = p.w[i];
    const de = p.e[i] - e;
    const dn = p.n[i] - n;
    ee += w * de * de;
    en += w * de * dn;
    nn += w * dn * dn;
  }
  return {
    weight,
    e,
    n,
    headingRad: wrap(atan2(facingE, facingN)),
    headingSpreadRad: circularSpread(hypot(facingE, facingN) / weight),
    spreadM: Math.sqrt((ee + nn) / weight),
    covariance: [ee / weight, en / weight, nn / weight],
    edge: heaviestEdge(p, members, count),
    particles: count,
  };
}

/** Of equals the one met first. A cluster lies on few edges, so looking through a list beats a map. */
function heaviestEdge(p: Particles, members: Int32Array, count: number): number | null {
  const edges: number[] = [];
  const weights: number[] = [];
  let k = 0;
  for (let m = 0; m < count; m++) {
    const i = members[m];
    if (p.offRoad[i] === 1) continue;
    const edge = p.edge[i];
    if (edges[k] !== edge) {
      k = 0;
      while (k < edges.length && edges[k] !== edge) k++;
      if (k === edges.length) {
        edges.push(edge);
        weights.push(0);
      }
    }
    weights[k] += p.w[i];
  }
  const most = Math.max(0, ...weights);
  return most > 0 ? edges[weights.indexOf(most)] : null;
}
