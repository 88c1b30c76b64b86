import type { TrustState } from '../nav/mapmatch/integrity/judge';
import type { NavMode } from '../nav/mapmatch/navigator/navRecords';
import type {
  APP_STATE_CODES,
  NAV_MAPMATCH_STATE_CODES,
  NAV_POSE_CODES,
  NAV_SOURCE_CODES,
  ROUTE_MANEUVER_CODES,
  ROUTE_REASON_CODES,
  ROUTE_SIDE_CODES,
  ROUTE_STATE_CODES,
  ROUTE_STATUS_CODES,
  ROUTE_STOP_CATEGORY_CODES,
  THERMAL_CODES,
} from './ulog/codes';

/*
 * What other services hand to the trip log. Times are monotonic microseconds; a number that is not known is NaN.
 */

type WordOf<Codes extends readonly string[]> = Codes[number];

/** A published position. */
export interface NavEstimateRow {
  timestampUs: number;
  latDeg: number;
  lonDeg: number;
  accuracyM: number;
  headingRad: number;
  headingSigmaRad: number;
  speedMps: number;
  /** The navigator's factor on the car's speed. */
  speedScale: number;
  gnssLagS: number;
  /** How old the navigator's estimate was; 0 for a position from elsewhere. */
  behindUs: number;
  mode: NavMode;
  source: WordOf<typeof NAV_SOURCE_CODES>;
  trust: TrustState;
  parkedPose: WordOf<typeof NAV_POSE_CODES>;
}

/** What the map matcher thought at a published position. */
export interface MapMatchRow {
  timestampUs: number;
  state: WordOf<typeof NAV_MAPMATCH_STATE_CODES>;
  particles: number;
  clusters: number;
  /** Duration of the latest update. */
  updateUs: number;
  /** The updates since the row before. */
  updates: { count: number; totalUs: number; maxUs: number };
  /** The build stamp of the road graph; 0 without one. */
  graphBuilt: number;
  /** The heaviest clusters, the first three of which are stored. */
  top: { weight: number; latDeg: number; lonDeg: number; headingRad: number; spreadM: number }[];
}

/** A planned route, or a plan that failed. */
export interface RouteRow {
  timestampUs: number;
  planId: number;
  reason: WordOf<typeof ROUTE_REASON_CODES>;
  status: WordOf<typeof ROUTE_STATUS_CODES>;
  fromLatDeg: number;
  fromLonDeg: number;
  fromHeadingRad: number;
  toLatDeg: number;
  toLonDeg: number;
  lengthM: number;
  durationS: number;
  /** How far start and destination lie beside the road. */
  offStartM: number;
  offEndM: number;
  /** The planner's work: search states, road tiles read, computing and elapsed time, slices of computing. */
  states: number;
  tiles: number;
  planMs: number;
  wallMs: number;
  slices: number;
  points: number;
  maneuvers: number;
  graphBuilt: number;
}

export interface RoutePointRow {
  timestampUs: number;
  planId: number;
  index: number;
  latDeg: number;
  lonDeg: number;
}

export interface RouteManeuverRow extends RoutePointRow {
  kind: WordOf<typeof ROUTE_MANEUVER_CODES>;
  /** Which exit of a roundabout to take; 0 when there is none. */
  exit: number;
  /** Along the route. */
  atM: number;
  turnRad: number;
}

export interface RouteStopRow extends RoutePointRow {
  atM: number;
  atS: number;
  side: WordOf<typeof ROUTE_SIDE_CODES>;
  category: WordOf<typeof ROUTE_STOP_CATEGORY_CODES>;
}

/** Where the car is on the active route. */
export interface RouteProgressRow {
  timestampUs: number;
  planId: number;
  state: WordOf<typeof ROUTE_STATE_CODES>;
  /** The next maneuver. */
  nextIndex: number;
  alongM: number;
  offM: number;
  remainingM: number;
  remainingS: number;
  toNextM: number;
}

export interface AppStatsRow {
  timestampUs: number;
  footprintMb: number;
  headroomMb: number;
  /** Percent of one core. */
  cpuPct: number;
  thermal: WordOf<typeof THERMAL_CODES>;
  appState: WordOf<typeof APP_STATE_CODES>;
  lowPower: boolean;
}
