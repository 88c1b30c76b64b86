/** A car that tells less stands, as far as anybody can tell. */
export const MOVING_KPH = 1;

/** One reading of the car's speed. */
export interface SpeedSample {
  txUs: number;
  rxUs: number;
  /** The reading's own time: the middle of the exchange, or of the bin of CAN frames. */
  tUs: number;
  /** Negative while reversing; only CAN speed knows the direction. */
  speedMps: number;
  /** km/h as the car gave it: whole numbers 0 to 255 over OBD, rounded to 0.01 over CAN. */
  raw: number;
  /** Absent for OBD samples. */
  source?: 'can';
  /** Of a CAN sample: the gear of this car cannot be read, so it may be reversing. */
  noGear?: true;
}

/** One reading of the engine speed. */
export interface RpmSample {
  txUs: number;
  rxUs: number;
  tUs: number;
  rpm: number;
  /** The two data bytes. */
  raw: number[];
}

/** How well speed polling goes. */
export interface PollStats {
  speedHz: number;
  latencyP50Ms: number;
  latencyP95Ms: number;
  errorsLastMinute: number;
  speedCapHz: number;
}
