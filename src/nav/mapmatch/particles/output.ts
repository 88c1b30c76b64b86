import type { Cluster, FilterOutput, MapMatchState, PlacedCluster } from './cloud';
import { findClusters } from './clusters';
import { reachM } from './reach';
import type { FilterState } from './state';
import { unsettledM } from './unsettled';
import { offRoadWeight } from './weights';

export type { FilterOutput, MapMatchState } from './cloud';

/** A cluster as the navigator publishes it: in degrees, perhaps with the point of a road to draw the car on. */
export interface MapMatchCluster extends Omit<PlacedCluster, 'e' | 'n'> {
  lat: number;
  lon: number;
  road?: { lat: number; lon: number; headingRad: number };
}

/**
 * Weight on one directed edge. Without an edge: all particles off the roads, or the rest of a long list; both
 * may occur in one list.
 */
export type RoadWeight =
  { edge: number; dir: number; alongM: number; weight: number } | { edge: null; weight: number };

export interface MapMatchOutput extends Omit<FilterOutput, 'clusters'> {
  clusters: MapMatchCluster[];
  roads: RoadWeight[];
}

const PUBLISHED_CLUSTERS = 5;

/**
 * The cloud summed up, kept until something changes. A start with unknown heading ends here, once the car is
 * seen on one road: so asking is part of a drive, and a replay has to ask at the same moments.
 */
export function currentOutput(s: FilterState, updateMs: number): FilterOutput {
  if (!s.active) return { state: 'off', clusters: [], particles: s.p.size, updateMs };
  if (!s.output) {
    const clusters = findClusters(s);
    const state = judge(s, clusters[0]);
    if (state === 'tracking') s.resolved = true;
    s.output = {
      state: s.resolved ? state : 'init',
      clusters: clusters.slice(0, PUBLISHED_CLUSTERS).map(cluster => placed(s, cluster)),
      particles: s.p.size,
      updateMs,
    };
  }
  return s.output;
}

function placed(s: FilterState, cluster: Cluster): PlacedCluster {
  const leastM = unsettledM(s, cluster.e, cluster.n);
  const [ee, en, nn] = cluster.covariance;
  const moreVar = (leastM * leastM) / 2;
  return {
    weight: cluster.weight,
    e: cluster.e,
    n: cluster.n,
    headingRad: cluster.headingRad,
    headingSpreadRad: cluster.headingSpreadRad,
    spreadM: cluster.spreadM,
    reachM: Math.max(leastM, reachM(s.p, cluster.e, cluster.n)),
    covariance: [ee + moreVar, en, nn + moreVar],
    edge: cluster.edge,
    particles: cluster.particles,
  };
}

function judge(s: FilterState, heaviest: Cluster | undefined): MapMatchState {
  const { trackingWeight, trackingSpreadM } = s.config;
  if (offRoadWeight(s.p) > 0.5) return 'offroad';
  const known = heaviest && heaviest.weight >= trackingWeight && heaviest.spreadM <= trackingSpreadM;
  return known ? 'tracking' : 'multimodal';
}
