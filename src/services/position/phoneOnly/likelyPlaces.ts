import { exp, hypot } from '../../../nav/geo/portableMath';
import type { HypothesisView, TrackerEstimate } from './turnTracker/turnTracker';

const MOST_ALTERNATIVES = 3;

interface WeightedPlace {
  e: number;
  n: number;
  weight: number;
}

/** How far off an estimate may be with the other hypotheses in mind. */
export function uncertaintyM({ e, n, sigmaM }: TrackerEstimate, hyps: readonly HypothesisView[]): number {
  let [total, squares] = [0, 0];
  for (const h of hyps) {
    const weight = exp(h.logW);
    total += weight;
    squares += weight * ((h.e - e) * (h.e - e) + (h.n - n) * (h.n - n));
  }
  return total > 0 ? Math.sqrt(sigmaM * sigmaM + squares / total) : sigmaM;
}

/** The other places worth showing, heaviest first: none near the estimate or near each other. */
export function alternatives(
  estimate: TrackerEstimate,
  hyps: readonly HypothesisView[],
  { apartM, minShare }: { apartM: number; minShare: number },
): WeightedPlace[] {
  const total = hyps.reduce((sum, { logW }) => sum + exp(logW), 0);
  const taken: WeightedPlace[] = [];
  for (const { e, n, logW } of hyps.toSorted((a, b) => b.logW - a.logW)) {
    const weight = exp(logW) / total;
    if (!(weight >= minShare) || taken.length === MOST_ALTERNATIVES) break;
    const isApart = [estimate, ...taken].every(other => hypot(other.e - e, other.n - n) > apartM);
    if (isApart) taken.push({ e, n, weight });
  }
  return taken;
}
