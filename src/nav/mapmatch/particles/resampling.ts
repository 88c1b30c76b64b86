/*
 * Decides after a weighing whether the cloud must be redrawn, and if so copies particles in
 * proportion to their weight, evens the weights and then repairs the mix. The repairs mark some
 * particles as off the road, pull others onto nearby roads and scatter a few round the likely
 * clusters, or over the search region until the cloud is resolved. Weights must already sum to 1.
 * The steps share one random generator, so changing their order or number of draws changes every
 * replay.
 */
import { wrap } from '../../geo/angle';
import { clamp } from '../../geo/portableMath';
import { findClusters } from './clusters';
import type { FilterState } from './filterState';
import type { Particles } from './particles';
import { neutralHistory } from './particleTurns';
import { edgeLength, headingAlong, nearerDirection, putOnRoad } from './placing';
import { reinjectInRegion } from './searchRegion';
import { evenOut } from './weights';

/** Resamples when too few particles carry the weight, or the cloud has lost a part it needs. */
export function maybeResample(s: FilterState): void {
  const { config } = s;
  const { p } = s.cloud;
  let squares = 0;
  let offRoad = 0;
  for (let i = 0; i < p.size; i++) {
    const w = p.w[i];
    squares += w * w;
    if (p.offRoad[i] === 1) offRoad += w;
  }
  // The inverse sum of squares tells how many particles really count. Of 400 with equal weights it
  // gives 400; with all weight shared evenly by 100 of them it gives 100, which is below 200 and
  // forces a redraw.
  const degenerate = 1 / squares < p.size / 2;
  const oversized = s.cloud.isResolved && p.size !== config.particles;
  if (degenerate || oversized || offRoad < config.offRoadMinWeight) resample(s);
}

function resample(s: FilterState): void {
  const { config, random, cloud } = s;
  const first = random.uniform();
  const size = cloud.isResolved ? config.particles : cloud.p.size;
  cloud.redraw(size, (from, to) => drawByWeight(from, to, first));
  const { p } = cloud;
  // Copies of one particle share the same dks, so noise must set them apart.
  for (let i = 0; i < p.size; i++) p.dks[i] += config.dksJitter * random.gauss();

  // At speed a car is on a road: whoever is beside one is brought back, and nobody is sent away.
  const { fullMps, factor } = config.offRoadSpeed;
  const recovering = cloud.isResolved && factor > 1 && s.car.speedMps >= fullMps;
  if (!recovering) keepOffRoad(s, Math.ceil(config.offRoadShare * p.size));
  const share = recovering ? 1 : config.onRoadShare;
  const radiusM = recovering ? config.onRoadRecoverProjectM : config.onRoadProjectM;
  keepOnRoad(s, Math.ceil(share * p.size), radiusM);
  reinjectNearClusters(s);
  if (!cloud.isResolved) reinjectInRegion(s);
}

/** Systematic: one draw, which lies in the first step, then even steps through the summed weights. */
function drawByWeight(source: Particles, target: Particles, first: number): void {
  const step = 1 / target.size;
  let wanted = first * step;
  let from = 0;
  let sum = source.w[0];
  for (let to = 0; to < target.size; to++) {
    // With weights 0.7 and 0.3, four targets and first = 0.5, the marks 0.125, 0.375 and 0.625
    // take particle 0 and 0.875 takes particle 1. The bound on the index matters when rounding
    // leaves the sum just below the last mark.
    while (sum < wanted && from < source.size - 1) sum += source.w[++from];
    target.copy(source, from, to);
    wanted += step;
  }
  // The number of copies now expresses the weight; keeping the old weights too would count it
  // twice.
  evenOut(target);
}

function countOffRoad({ offRoad, size }: Particles): number {
  let count = 0;
  for (let i = 0; i < size; i++) count += offRoad[i];
  return count;
}

function keepOffRoad({ cloud: { p }, random }: FilterState, wanted: number): void {
  let offRoad = countOffRoad(p);
  // Picks that are already off the road use up a try as well, so the loop ends even if the wanted
  // count is not reached.
  for (let tries = 4 * p.size; tries > 0 && offRoad < wanted; tries--) {
    const i = random.index(p.size);
    if (p.offRoad[i] === 1) continue;
    p.offRoad[i] = 1;
    offRoad++;
  }
}

function keepOnRoad(s: FilterState, wanted: number, radiusM: number): void {
  const { random } = s;
  const { p } = s.cloud;
  let onRoad = p.size - countOffRoad(p);
  for (let tries = 2 * wanted; tries > 0 && onRoad < wanted; tries--) {
    const i = random.index(p.size);
    if (p.offRoad[i] === 1 && projectToRoad(s, i, radiusM)) onRoad++;
  }
}

function projectToRoad(s: FilterState, i: number, radiusM: number): boolean {
  const { config } = s;
  const { p } = s.cloud;
  for (const road of s.graph.edgesNear(p.e[i], p.n[i], radiusM).slice(0, 4)) {
    const dir = nearerDirection(road.headingRad, p.psi[i]);
    const turn = Math.abs(wrap(headingAlong(road.headingRad, dir) - p.psi[i]));
    // A road that runs too far across the particle's heading is passed over for the next of at
    // most four. If none fits, the particle stays as it was.
    if (turn > config.onRoadProjectHeadingRad) continue;
    putOnRoad(p, i, { edge: road.edge, dir, offset: road.alongM });
    neutralHistory(s, i);
    return true;
  }
  return false;
}

/** A few particles on any road beside the likely places, in case the car is on the other of two parallels. */
function reinjectNearClusters(s: FilterState): void {
  const { config, random } = s;
  const { p } = s.cloud;
  const count = Math.round(config.reinjectShare * p.size);
  if (count === 0) return;
  const places = findClusters(s)
    .slice(0, 3)
    .map(({ e, n }) => s.graph.edgesNear(e, n, config.clusterRadiusM));
  if (places.length === 0) return;
  for (let k = 0; k < count; k++) {
    const roads = places[random.index(places.length)];
    if (roads.length === 0) continue;
    const { edge, alongM } = roads[random.index(roads.length)];
    const i = random.index(p.size);
    const dir = random.uniform() < 0.5 ? 1 : -1;
    // Lies within half the cluster radius either way: a draw of 0.75 shifts by a quarter of it.
    // The clamp below keeps the particle on its edge.
    const shift = (config.clusterRadiusM / 2) * (2 * random.uniform() - 1);
    putOnRoad(p, i, { edge, dir, offset: clamp(alongM + shift, 0, edgeLength(edge)) });
    neutralHistory(s, i);
  }
}
