import { MAPMATCH_TOP } from '../../../triplog/ulog/ulogRecords';
import type { ShownPosition } from '../shownPosition';
import type { PositionState } from './state';

/** Writes the published position, and what the map matcher made of it, into the trip log. */
export function logPosition(s: PositionState, position: ShownPosition, behindUs: number): void {
  const { deps, host, run, shown } = s;
  const { nav } = host;
  const timestampUs = deps.nowUs();
  const { estimate } = shown;
  const unknown = Number.NaN;
  deps.log?.({
    timestampUs,
    latDeg: position.lat,
    lonDeg: position.lon,
    accuracyM: position.accuracyM,
    headingRad: position.headingRad ?? unknown,
    headingSigmaRad: estimate?.mode === 'dr' ? estimate.headingSigmaRad : unknown,
    speedMps: position.speedMps ?? unknown,
    speedScale: nav?.params?.ks ?? unknown,
    gnssLagS: nav?.gnssLagS ?? unknown,
    behindUs,
    mode: nav?.mode ?? 'none',
    source: position.source,
    trust: position.trust,
    parkedPose: run.pose.status,
  });
  const mapMatch = estimate?.mapMatch;
  if (!mapMatch || !deps.logMapMatch) return;
  const { state, particles, clusters, updateMs } = mapMatch;
  deps.logMapMatch({
    timestampUs,
    state,
    particles,
    clusters: clusters.length,
    updateUs: 1000 * updateMs,
    updates: s.timing.takeInterval(),
    graphBuilt: run.graph?.builtAt ?? 0,
    top: clusters.slice(0, MAPMATCH_TOP).map(({ weight, lat, lon, headingRad, spreadM }) => ({
      weight,
      latDeg: lat,
      lonDeg: lon,
      headingRad,
      spreadM,
    })),
  });
}
