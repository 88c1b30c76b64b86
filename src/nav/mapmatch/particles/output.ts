import { findClusters } from './clusters';
import type { Cluster, FilterOutput, MapMatchState, PlacedCluster } from './filterOutput';
import type { FilterState } from './filterState';
import { reachM } from './reach';
import { unsettledM } from './unsettled';
import { offRoadWeight } from './weights';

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
  const { cloud } = s;
  const particles = cloud.p.size;
  if (!cloud.isActive) return { state: 'off', clusters: [], particles, updateMs };
  if (cloud.output) return cloud.output;
  const clusters = findClusters(s);
  const state = judge(s, clusters[0]);
  if (state === 'tracking') cloud.found();
  return cloud.summedUp({
    state: cloud.isResolved ? state : 'init',
    clusters: clusters.slice(0, PUBLISHED_CLUSTERS).map(cluster => placed(s, cluster)),
    particles,
    updateMs,
  });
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
    reachM: Math.max(leastM, reachM(s.cloud.p, cluster.e, cluster.n)),
    covariance: [ee + moreVar, en, nn + moreVar],
    edge: cluster.edge,
    particles: cluster.particles,
  };
}

function judge(s: FilterState, heaviest: Cluster | undefined): MapMatchState {
  const { trackingWeight, trackingSpreadM } = s.config;
  if (offRoadWeight(s.cloud.p) > 0.5) return 'offroad';
  const known = heaviest && heaviest.weight >= trackingWeight && heaviest.spreadM <= trackingSpreadM;
  return known ? 'tracking' : 'multimodal';
}
