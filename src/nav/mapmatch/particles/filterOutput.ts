/** Particles that mean the same place and the same way to go. */
export interface Cluster {
  weight: number;
  /** Mean position in frame metres. */
  e: number;
  n: number;
  headingRad: number;
  headingSpreadRad: number;
  /** Root mean square distance from the mean. */
  spreadM: number;
  /** Of the position, m²: east-east, east-north, north-north. */
  covariance: [number, number, number];
  /** The edge under most of its weight, null when it lies off the roads. */
  edge: number | null;
  particles: number;
}

/** A cluster as seen among all the others. */
export interface PlacedCluster extends Cluster {
  /** Radius round it that holds two thirds of the whole cloud. */
  reachM: number;
}

export type MapMatchState = 'off' | 'init' | 'offroad' | 'tracking' | 'multimodal';

/** The filter's view of the cloud, in frame metres. */
export interface FilterOutput {
  state: MapMatchState;
  /** The heaviest few, heaviest first. */
  clusters: PlacedCluster[];
  particles: number;
  updateMs: number;
}
