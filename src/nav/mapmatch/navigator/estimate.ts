import { compassAngle } from '../../geo/angle';
import type { LocalFrame } from '../../geo/frame';
import { hypot } from '../../geo/portableMath';
import { isAtOffRoadSpot } from './mapMatching';
import { askMatcher } from './matcher';
import { DEFAULT_NAV_CONFIG, SQRT_68 } from './navConfig';
import type { AnchoredEstimate, DrEstimate, NavigatorEstimate } from './navRecords';
import { freshSpeed, type NavState } from './navState';

/** Phones differ by so much in how late their fixes are. */
const LAG_SIGMA_S = 0.5;

/** Where the car is, as well as is known. */
export function estimate(s: NavState): NavigatorEstimate | null {
  if (s.lastTUs === null || !s.frame) return null;
  if (s.filter) return drEstimate(s, s.lastTUs, s.frame);
  return s.anchor && anchoredEstimate(s, s.lastTUs, s.frame);
}

function anchoredEstimate(s: NavState, tUs: number, frame: LocalFrame): AnchoredEstimate {
  const { coord, sigma, distanceM } = s.anchor!;
  const { lat, lon } = coord;
  const out: AnchoredEstimate = { tUs, mode: 'anchored', lat, lon, accuracyM: SQRT_68 * sigma + distanceM };
  const speed = freshSpeed(s, tUs);
  if (speed) out.speedMps = speed.speedMps;
  const mapMatch = askMatcher(s, null, matcher => s.map.view.read(matcher, frame));
  if (mapMatch) out.mapMatch = mapMatch;
  return out;
}

function drEstimate(s: NavState, tUs: number, frame: LocalFrame): DrEstimate {
  const { ekf } = s.filter!;
  const { lat, lon } = frame.toCoordinate(ekf.east, ekf.north);
  const out: DrEstimate = {
    tUs,
    mode: 'dr',
    lat,
    lon,
    accuracyM: SQRT_68 * hypot(Math.max(ekf.positionSigma, s.satellites.sigmaM), behindM(s, ekf.speed)),
    headingRad: compassAngle(ekf.psi),
    headingSigmaRad: ekf.psiSigma,
    speedMps: Math.max(0, ekf.speed),
  };
  const mapMatch = askMatcher(s, null, matcher => s.map.view.read(matcher, frame));
  if (mapMatch) out.mapMatch = mapMatch;
  if (s.doubt.publishedM !== null) out.doubtM = s.doubt.publishedM;
  if (mapMatch?.state === 'offroad' && isAtOffRoadSpot(s)) out.parkedOffRoad = true;
  if (s.driverSaidAtM !== null) out.sinceDriverM = s.stats.obdDistanceM - s.driverSaidAtM;
  return out;
}

/** How far behind the car its fixes may lie while nothing has taught yet how late they are. */
function behindM({ lag, config }: NavState, speedMps: number): number {
  const isKnown = lag.estimate() !== null || config.gnssLagS !== DEFAULT_NAV_CONFIG.gnssLagS;
  return isKnown ? 0 : LAG_SIGMA_S * speedMps;
}

/** The heaviest particles as latitude, longitude, weight, and 1 when off the roads. */
export function mapMatchParticles(s: NavState, most: number): [number, number, number, 0 | 1][] {
  const { frame } = s;
  if (!frame) return [];
  return askMatcher(s, [], matcher => {
    if (!matcher.isActive) return [];
    return matcher.particles(most).map(({ e, n, w, offRoad }) => {
      const { lat, lon } = frame.toCoordinate(e, n);
      return [lat, lon, w, offRoad ? 1 : 0];
    });
  });
}
