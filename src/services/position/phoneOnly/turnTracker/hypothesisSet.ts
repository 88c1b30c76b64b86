import { wrap } from '../../../../nav/geo/angle';
import { exp, hypot, log, square } from '../../../../nav/geo/portableMath';
import { credit, type Hypothesis, type TrackerContext } from './hypothesis';
import type { TurnTrackerConfig } from './trackerConfig';

export interface Seed {
  e: number;
  n: number;
  headingRad: number;
  sigmaM: number;
  headingSigmaRad: number;
  /** Roads are searched within this and twice the sigma. */
  radiusM: number;
  k: number;
  pkk: number;
}

/** A start aligned with the road is never taken for more exact than this. */
const LEAST_HEADING_SIGMA_RAD = Math.PI / 18;

/** A hypothesis on each road near a place that leads about the right way, and one off the roads. */
export function seed({ graph, config, psi }: TrackerContext, from: Seed): Hypothesis[] {
  const { e, n, headingRad, sigmaM, headingSigmaRad, radiusM, k, pkk } = from;
  const pss = sigmaM * sigmaM + 100;
  const common = { fe: 0, fn: 0, pss, psk: 0, pkk, k, logW: 0, drivenM: 0, overrunM: 0 };
  const windowRad = config.initHeadingRad + 2 * headingSigmaRad;
  const hyps: Hypothesis[] = [];
  for (const near of graph.edgesNear(e, n, radiusM + 2 * sigmaM)) {
    for (const dir of [1, -1]) {
      const roadRad = near.headingRad + (dir === 1 ? 0 : Math.PI);
      const off = wrap(roadRad - headingRad);
      if (Math.abs(off) > windowRad) continue;
      const place = { edge: near.edge, dir, offset: near.alongM, theta: roadRad - psi };
      const h = { ...common, ...place, ledger: {}, nextHeadingM: config.headingEveryM };
      const headingSigma = Math.max(headingSigmaRad, LEAST_HEADING_SIGMA_RAD);
      credit(h, 'seed', -0.5 * (square(near.distanceM) / pss + square(off / headingSigma)));
      hyps.push(h);
    }
  }
  const free = { edge: null, dir: 1, offset: 0, theta: headingRad - psi };
  hyps.push({ ...common, ...free, fe: e, fn: n, ledger: {}, nextHeadingM: config.rejoinEveryM });
  credit(hyps[hyps.length - 1], 'seed', config.freeSeedLog);
  normalise(hyps);
  return hyps;
}

/** Makes the weights sum to 1. */
export function normalise(hyps: readonly Hypothesis[]): void {
  if (hyps.length === 0) return;
  const max = bestOf(hyps)!.logW;
  let sum = 0;
  for (const { logW } of hyps) sum += exp(logW - max);
  const total = max + log(sum);
  for (const h of hyps) h.logW -= total;
}

/** The heaviest; of equals the first. */
export function bestOf(hyps: readonly Hypothesis[]): Hypothesis | undefined {
  let best = hyps[0];
  for (const h of hyps) if (h.logW > best.logW) best = h;
  return best;
}

/** Drops hypotheses without a chance and joins those that have met, heaviest first. */
export function prune(hyps: readonly Hypothesis[], config: TurnTrackerConfig): Hypothesis[] {
  if (hyps.length === 0) return [];
  normalise(hyps);
  const least = bestOf(hyps)!.logW - config.pruneLog;
  const kept: Hypothesis[] = [];
  /** The kept ones by directed road, so that each meets only those it could join. */
  const byRoad = new Map<number, Hypothesis[]>();
  for (const h of hyps.filter(({ logW }) => logW >= least).sort((a, b) => b.logW - a.logW)) {
    const road = h.edge ? 2 * h.edge.id + (h.dir === 1 ? 1 : 0) : -1;
    const others = byRoad.get(road);
    const met = others?.find(other => haveMet(other, h, config.mergeM));
    if (met) {
      met.logW += log(1 + exp(h.logW - met.logW));
      continue;
    }
    kept.push(h);
    if (others) others.push(h);
    else byRoad.set(road, [h]);
  }
  kept.length = Math.min(kept.length, config.maxHypotheses);
  normalise(kept);
  return kept;
}

/** Both are on the same directed road, or both off the roads. */
function haveMet(a: Hypothesis, b: Hypothesis, mergeM: number): boolean {
  if (!a.edge) return hypot(a.fe - b.fe, a.fn - b.fn) < 2 * mergeM;
  return Math.abs(a.offset - b.offset) < mergeM && a.overrunM > 0 === b.overrunM > 0;
}
