/** What is known of one step in time. */
export interface Step {
  tUs: number;
  dtS: number;
  /** Signed; 0 while unknown. */
  speedMps: number;
  speedKnown: boolean;
  /** Positive to the left; null while unknown. */
  yawRate: number | null;
  standing: boolean;
  /** The turn is unknown only because the phone was silent for a moment. */
  paused: boolean;
}
