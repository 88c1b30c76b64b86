import { clamp, exp, hypot, log, square } from '../../../../nav/geo/portableMath';
import {
  credit,
  edgeLen,
  type Hypothesis,
  offsetsFrom,
  position,
  roomAhead,
  type TrackerContext,
} from './hypothesis';
import { bestOf, normalise, prune, seed } from './hypothesisSet';

/** A Wi-Fi or cell fix in the frame of the roads. */
export interface CoarseFix {
  e: number;
  n: number;
  accM: number;
}

/** Of a wrong fix nothing more is known than that it lies about three sigmas away. */
const OUTLIER_LIKE = exp(-4.5);

/** Weighs the hypotheses by a fix and draws them along their roads towards it. */
export function weighByFix(context: TrackerContext, hyps: readonly Hypothesis[], fix: CoarseFix): void {
  const { config, psi } = context;
  const sigmaM = fixSigmaM(context, fix);
  for (const h of hyps) {
    const place = position(h, psi);
    const away = square(place.e - fix.e) + square(place.n - fix.n);
    const like = exp((-0.5 * away) / square(sigmaM));
    credit(h, 'fix', log((1 - config.fixOutlier) * like + config.fixOutlier * OUTLIER_LIKE));
    if (fix.accM > config.fixAlongMaxAccM || !h.edge) continue;
    const { along, across } = offsetsFrom(place, fix.e, fix.n);
    if (Math.abs(across) > config.fixAlongAcrossSigmas * sigmaM) continue;
    alongUpdate(context, h, along, sigmaM * config.fixAlongSigmaScale);
  }
  normalise(hyps);
}

/** A Kalman update of place and scale by a point `along` metres ahead. */
function alongUpdate({ config }: TrackerContext, h: Hypothesis, along: number, sigmaM: number): void {
  const variance = h.pss + square(sigmaM);
  const ofPlace = h.pss / variance;
  const ofScale = h.psk / variance;
  const room = roomAhead(h);
  h.offset += h.dir * clamp(ofPlace * along, room - edgeLen(h.edge!), room);
  h.k = clamp(h.k + ofScale * along, config.scaleMin, config.scaleMax);
  h.pkk -= ofScale * h.psk;
  h.psk -= ofPlace * h.psk;
  h.pss -= ofPlace * h.pss;
}

/** Too far from the best hypothesis to be its error. */
export function isFar(context: TrackerContext, hyps: readonly Hypothesis[], fix: CoarseFix): boolean {
  const { relocMinM, relocSigmas } = context.config;
  const best = bestOf(hyps)!;
  const { e, n } = position(best, context.psi);
  const sigma = Math.sqrt(square(fixSigmaM(context, fix)) + best.pss);
  return hypot(fix.e - e, fix.n - n) > Math.max(relocMinM, relocSigmas * sigma);
}

/** Adds hypotheses around a fix to those that are there. */
export function openSecondFront(
  context: TrackerContext,
  hyps: readonly Hypothesis[],
  fix: CoarseFix,
): Hypothesis[] {
  const { config, psi } = context;
  const best = bestOf(hyps)!;
  const others = seed(context, {
    e: fix.e,
    n: fix.n,
    headingRad: position(best, psi).heading,
    sigmaM: fixSigmaM(context, fix),
    headingSigmaRad: config.relocHeadingRad,
    radiusM: 0,
    k: best.k,
    pkk: Math.max(best.pkk, square(config.scaleSigma / 2)),
  });
  for (const h of others) credit(h, 'reloc', best.logW + config.relocLog);
  return prune([...hyps, ...others], config);
}

function fixSigmaM({ config }: TrackerContext, { accM }: CoarseFix): number {
  return Math.max(config.fixFloorM, accM * config.fixInflation);
}
