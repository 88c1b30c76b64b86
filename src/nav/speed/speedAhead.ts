import type { RoadWeight } from '../mapmatch/particles/output';

export interface SpeedLimit {
  kph: number;
  /** The map names this limit; without it the limit follows from the kind of road. */
  tagged: boolean;
  /** The higher one that is still in force under the car, where this one begins ahead. */
  hereKph?: number;
}

/** A speed camera of the installed maps. */
export interface SpeedCamera {
  /** Its place in the cameras file: another release numbers them anew. */
  id: number;
  lat: number;
  lon: number;
  /** Heading of the traffic that it watches; absent for both directions. */
  bearingRad?: number;
  limitKph?: number;
  /** In the official list, not only on the map. */
  listed: boolean;
}

/** The speed camera that the driver is warned about. */
export interface CameraAhead {
  id: number;
  lat: number;
  lon: number;
  /** Along the road. */
  distanceM: number;
  /** `distanceM` when the warning began, at least 1. */
  fromM: number;
  limitKph?: number;
  listed: boolean;
}

/** Where the map matcher sees the car on the roads of one graph. */
export interface RoadWeights {
  /** Key of the road graph that the edge ids belong to. */
  key: string;
  weights: RoadWeight[];
}
