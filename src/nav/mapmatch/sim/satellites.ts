import type { LatLon } from '../../geo/frame';
import type { NavFix } from '../inputs';
import type { Rng } from '../particles/rng';
import { RATE_HZ, type TrueMotion } from './motion';

/** What happens to the signals, from and to in seconds since the drive began. */
export type Interference = { fromS: number; toS: number } & (
  | { kind: 'jammed' }
  /** Under a bridge the receiver hears nothing, and guesses that it goes on as before. */
  | { kind: 'guessed' }
  /**
   * Every receiver around believes to stand at one far place, or to circle there. Without a place the circles begin where the
   * car is, now or at the time `sinceS`.
   */
  | { kind: 'spoofed'; to?: LatLon; circlingMps?: number; sinceS?: number }
  /** The receiver hears again what it heard so long ago. */
  | { kind: 'replayed'; lateS: number }
  /** A wall hides the sky on one side and reflects it, so that the fixes lie beside the car while it passes. */
  | { kind: 'reflected'; headingRad: number; awayM: number }
  /**
   * The fixes leave the car slowly and smoothly, and stay `untilM` beside it once they are so far off. A careful
   * spoofer lets the receiver report the car's `trueVelocity` all the while.
   */
  | { kind: 'dragged'; headingRad: number; speedMps: number; untilM?: number; trueVelocity?: boolean }
);

export const DEFAULT_SATELLITES = {
  /** Error that lasts while the car passes the same houses, m, one sigma east and north. */
  slowSigmaM: 2.5,
  slowS: 40,
  /** Error of each fix on its own. */
  fastSigmaM: 0.6,
  /** The phone reports this radius. */
  accuracyM: 6,
  speedSigmaMps: 0.15,
  /** How far the fix lags behind the time it claims, s: phones lie between 0 and 1. */
  lagS: 0.4,
  interference: [] as readonly Interference[],
  /** The receiver passes on only every so-manieth fix. */
  everyS: 1,
  /** It smooths its speeds over about so long. */
  smoothS: 0,
  /** Below this speed it tells the place where it last stood, and 0. */
  holdsBelowMps: 0,
};

export type SatelliteOptions = typeof DEFAULT_SATELLITES;

const CIRCLE_M = 500;

/** One fix a second, if the receiver does not save its battery. */
export function satelliteFixes(motion: TrueMotion, options: SatelliteOptions, random: Rng): NavFix[] {
  return asReceived(measuredFixes(motion, options, random), options);
}

function measuredFixes(motion: TrueMotion, options: SatelliteOptions, random: Rng): NavFix[] {
  const fixes: NavFix[] = [];
  const memory = Math.exp(-1 / options.slowS);
  const fresh = options.slowSigmaM * Math.sqrt(1 - memory * memory);
  let slowE = options.slowSigmaM * random.gauss();
  let slowN = options.slowSigmaM * random.gauss();
  for (let atS = 1; atS * RATE_HZ < motion.e.length; atS++) {
    slowE = memory * slowE + fresh * random.gauss();
    slowN = memory * slowN + fresh * random.gauss();
    const acting = options.interference.find(({ fromS, toS }) => atS >= fromS && atS < toS);
    const errorE = slowE + options.fastSigmaM * random.gauss();
    const errorN = slowN + options.fastSigmaM * random.gauss();
    const noiseE = options.speedSigmaMps * random.gauss();
    const noiseN = options.speedSigmaMps * random.gauss();
    if (acting?.kind === 'jammed') continue;

    const seen = disturbed(motionAt(motion, atS - options.lagS), acting, { motion, atS });
    const velocityE = seen.velocityE + noiseE;
    const velocityN = seen.velocityN + noiseN;
    const speedMps = Math.hypot(velocityE, velocityN);
    const { lat, lon } = motion.frame.toCoordinate(seen.e + errorE, seen.n + errorN);
    fixes.push({
      tUs: motion.startUs + atS * 1e6,
      lat,
      lon,
      hAccM: options.accuracyM,
      speedMps,
      speedAccMps: 2 * options.speedSigmaMps,
      // A receiver that hardly moves has no course to tell.
      ...(speedMps > 1 && {
        courseRad: Math.atan2(velocityE, velocityN),
        courseAccRad: Math.min(Math.PI, (2 * options.speedSigmaMps) / speedMps),
      }),
    });
  }
  return fixes;
}

/** What the receiver's own filter makes of them. It begins anew after a jam. */
function asReceived(
  fixes: readonly NavFix[],
  { everyS, smoothS, holdsBelowMps }: SatelliteOptions,
): NavFix[] {
  if (everyS === 1 && smoothS === 0 && holdsBelowMps === 0) return [...fixes];
  let last: NavFix | undefined;
  let speedMps = 0;
  return fixes
    .map(fix => {
      if (!last || fix.tUs - last.tUs > 2e6) [last, speedMps] = [fix, fix.speedMps!];
      speedMps += (fix.speedMps! - speedMps) / (1 + smoothS);
      const isHeld = speedMps < holdsBelowMps;
      const { lat, lon } = isHeld && last.speedMps === 0 ? last : fix;
      last = isHeld
        ? { ...fix, lat, lon, speedMps: 0, courseRad: undefined, courseAccRad: undefined }
        : { ...fix, speedMps };
      return last;
    })
    .filter(({ tUs }) => Math.round(tUs / 1e6) % everyS === 0);
}

interface Seen {
  e: number;
  n: number;
  velocityE: number;
  velocityN: number;
}

function motionAt(motion: TrueMotion, atS: number): Seen {
  const i = Math.max(0, Math.round(atS * RATE_HZ));
  const speed = motion.speedMps[i];
  return {
    e: motion.e[i],
    n: motion.n[i],
    velocityE: speed * Math.sin(motion.headingRad[i]),
    velocityN: speed * Math.cos(motion.headingRad[i]),
  };
}

function disturbed(
  seen: Seen,
  acting: Interference | undefined,
  { motion, atS }: { motion: TrueMotion; atS: number },
): Seen {
  if (acting?.kind === 'spoofed') return circling(acting, motion, atS);
  if (acting?.kind === 'guessed') return goingOn(motionAt(motion, acting.fromS), atS - acting.fromS);
  if (acting?.kind === 'replayed') return motionAt(motion, atS - acting.lateS);
  if (acting?.kind === 'reflected') return { ...seen, ...awayFrom(seen, acting.headingRad, acting.awayM) };
  if (acting?.kind !== 'dragged') return seen;
  const { headingRad, speedMps, untilM = Number.POSITIVE_INFINITY, trueVelocity = false } = acting;
  const draggedM = speedMps * (atS - acting.fromS);
  const awayM = Math.min(draggedM, untilM);
  const slipMps = trueVelocity || draggedM > untilM ? 0 : speedMps;
  return {
    ...awayFrom(seen, headingRad, awayM),
    velocityE: seen.velocityE + slipMps * Math.sin(headingRad),
    velocityN: seen.velocityN + slipMps * Math.cos(headingRad),
  };
}

function goingOn({ e, n, velocityE, velocityN }: Seen, forS: number): Seen {
  return { e: e + forS * velocityE, n: n + forS * velocityN, velocityE, velocityN };
}

function circling(
  { to, circlingMps = 0, fromS, sinceS = fromS }: Extract<Interference, { kind: 'spoofed' }>,
  motion: TrueMotion,
  atS: number,
): Seen {
  const car = motionAt(motion, sinceS);
  // The car's own way touches circles that begin with it.
  const fromRad = motion.headingRad[Math.round(sinceS * RATE_HZ)] - Math.PI / 2;
  const bearing = fromRad + (circlingMps / CIRCLE_M) * (atS - sinceS);
  const [e, n] = to ? motion.frame.toEnu(to) : [car.e, car.n];
  const middle = to ? { e, n } : awayFrom({ e, n }, fromRad, -CIRCLE_M);
  return {
    ...awayFrom(middle, bearing, circlingMps > 0 ? CIRCLE_M : 0),
    velocityE: circlingMps * Math.cos(bearing),
    velocityN: -circlingMps * Math.sin(bearing),
  };
}

function awayFrom({ e, n }: Pick<Seen, 'e' | 'n'>, headingRad: number, awayM: number): Pick<Seen, 'e' | 'n'> {
  return { e: e + awayM * Math.sin(headingRad), n: n + awayM * Math.cos(headingRad) };
}
