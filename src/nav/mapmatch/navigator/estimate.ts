import { compassAngle, rad } from '../../geo/angle';
import type { LocalFrame } from '../../geo/frame';
import type { MapMatchCluster, MapMatchOutput, ParticleFilter } from '../particleFilter';
import type { PlacedCluster } from '../particles/cloud';
import { SQRT_68 } from './config';
import { isAtOffRoadSpot } from './mapMatching';
import { askMatcher } from './matcher';
import type { AnchoredEstimate, DrEstimate, NavigatorEstimate } from './records';
import { freshSpeed, type NavState } from './state';

const ROAD_SEARCH = { radiusM: 80, toleranceRad: rad(60) };
/** The dot stays on its road while that lies no more than this farther than the nearest one. */
const SNAP_SLACK_M = 20;

/** Where the car is, as well as is known. */
export function estimate(s: NavState): NavigatorEstimate | null {
  if (s.lastTUs === null || !s.frame) return null;
  if (s.filter) return drEstimate(s, s.lastTUs, s.frame);
  return s.anchor && anchoredEstimate(s, s.lastTUs, s.frame);
}

function anchoredEstimate(s: NavState, tUs: number, frame: LocalFrame): AnchoredEstimate {
  const { coord, sigma, distanceM } = s.anchor!;
  const out: AnchoredEstimate = { tUs, mode: 'anchored', ...coord, accuracyM: SQRT_68 * sigma + distanceM };
  const speed = freshSpeed(s, tUs);
  if (speed) out.speedMps = speed.speedMps;
  const mapMatch = mapView(s, frame);
  if (mapMatch) out.mapMatch = mapMatch;
  return out;
}

function drEstimate(s: NavState, tUs: number, frame: LocalFrame): DrEstimate {
  const { ekf } = s.filter!;
  const out: DrEstimate = {
    tUs,
    mode: 'dr',
    ...frame.toCoordinate(ekf.east, ekf.north),
    accuracyM: SQRT_68 * Math.max(ekf.positionSigma, s.satellites.sigmaM),
    headingRad: compassAngle(ekf.psi),
    headingSigmaRad: ekf.psiSigma,
    speedMps: Math.max(0, ekf.speed),
  };
  const mapMatch = mapView(s, frame);
  if (mapMatch) out.mapMatch = mapMatch;
  if (s.doubt.publishedM !== null) out.doubtM = s.doubt.publishedM;
  if (mapMatch?.state === 'offroad' && isAtOffRoadSpot(s)) out.parkedOffRoad = true;
  if (s.driverSaidAtM !== null) out.sinceDriverM = s.stats.obdDistanceM - s.driverSaidAtM;
  return out;
}

/** The map matcher's view in degrees; null while it holds no particles. */
function mapView(s: NavState, frame: LocalFrame): MapMatchOutput | null {
  return askMatcher(s, null, matcher => {
    if (!matcher.isActive) return null;
    const { clusters, ...output } = matcher.output();
    return {
      ...output,
      clusters: clusters.map((cluster, i) => {
        const view = inDegrees(cluster, frame);
        const road = cluster.edge === null ? roadNear(s, matcher, cluster) : null;
        if (!road) return view;
        if (i === 0) s.map.snapEdge = road.edge;
        return { ...view, road: { ...frame.toCoordinate(road.e, road.n), headingRad: road.headingRad } };
      }),
      roads: matcher.roadWeights(),
    };
  });
}

/** Field by field: spreading these few records would cost more than all of dead reckoning. */
function inDegrees(cluster: PlacedCluster, frame: LocalFrame): MapMatchCluster {
  const { lat, lon } = frame.toCoordinate(cluster.e, cluster.n);
  const { weight, headingRad, headingSpreadRad, spreadM, reachM, covariance, edge, particles } = cluster;
  return { weight, lat, lon, headingRad, headingSpreadRad, spreadM, reachM, covariance, edge, particles };
}

/** A cluster off the roads is drawn on the road that it most likely follows; the others lie on theirs already. */
function roadNear(
  { map: { snapEdge } }: NavState,
  matcher: ParticleFilter,
  { e, n, headingRad }: { e: number; n: number; headingRad: number },
) {
  const prefer = snapEdge === null ? null : { edge: snapEdge, slackM: SNAP_SLACK_M };
  return matcher.nearestRoad({ e, n, headingRad, ...ROAD_SEARCH }, prefer);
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
