/** What the position engine is fed. Times are monotonic microseconds of one clock. */

/** A position from satellites, Wi-Fi or cells. Only a satellite fix has a speed. */
export interface NavFix {
  tUs: number;
  lat: number;
  lon: number;
  /** Accuracy radius, in which two of three fixes lie. */
  hAccM: number;
  speedMps?: number;
  speedAccMps?: number;
  courseRad?: number;
  courseAccRad?: number;
}

/** One reading of the car's own speed. */
export interface NavSpeed {
  tUs: number;
  /** Negative in reverse, if the car tells that. */
  speedMps: number;
  /** As the car reported it, without a sign. */
  rawKph: number;
  source?: 'can';
  /** Of a speed from the bus: this car's gear cannot be read there, so it may be reversing. */
  noGear?: true;
}

/** One averaged reading of the four wheels, without signs. */
export interface WheelSample {
  tUs: number;
  speedMps: number;
  /** Front left, front right, rear left, rear right. */
  wheelsMps: readonly [number, number, number, number];
  reverse?: boolean;
  /** This car's gear cannot be read, so it may be reversing. */
  noGear?: boolean;
}

/** As far as the car's answers tell. */
export type EngineState = 'unknown' | 'ignition-off' | 'engine-off' | 'engine-running';
