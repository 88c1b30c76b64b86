import type { LatLon } from '../../geo/frame';
import type { VerdictWord } from '../integrity/judge';
import type { MapMatchOutput } from '../particles/output';

/** "none" knows nothing, "anchored" a place without a heading, "dr" carries position and heading on. */
export type NavMode = 'none' | 'anchored' | 'dr';

export type InitMethod = 'course' | 'alignment' | 'pose' | 'user' | 'map';

export interface Initialization {
  method: InitMethod;
  tUs: number;
}

export interface NavPose extends LatLon {
  /** [0, 2π). */
  headingRad: number;
  posSigmaM: number;
  headingSigmaRad: number;
  /** Parked beside the roads. */
  offRoad?: true;
  /** Speed of a car under way. */
  speedMps?: number;
}

/** Where the driver says the car is, perhaps with the way it faces. */
export type DriverPosition = Pick<NavPose, 'lat' | 'lon' | 'posSigmaM'> &
  Partial<Pick<NavPose, 'headingRad' | 'headingSigmaRad'>>;

export interface AnchoredEstimate extends LatLon {
  tUs: number;
  mode: 'anchored';
  accuracyM: number;
  speedMps?: number;
  mapMatch?: MapMatchOutput;
}

export interface DrEstimate extends LatLon {
  tUs: number;
  mode: 'dr';
  accuracyM: number;
  headingRad: number;
  headingSigmaRad: number;
  /** Never negative. */
  speedMps: number;
  mapMatch?: MapMatchOutput;
  /** Wi-Fi and cell fixes keep disagreeing by so much. */
  doubtM?: number;
  /** Still where it was parked beside the roads. */
  parkedOffRoad?: true;
  /** Driven since the driver said or confirmed where the car is. */
  sinceDriverM?: number;
}

export type NavigatorEstimate = AnchoredEstimate | DrEstimate;

export interface NavigatorStats {
  imuInvalidS: number;
  standstillS: number;
  /** The odometer: what the car's own speed readings say it drove. */
  obdDistanceM: number;
  unknownSpeedS: number;
  resets: number;
  roadHeadingAccepted: number;
  roadHeadingRejected: number;
  roadPositionAccepted: number;
  roadPositionRejected: number;
  relocations: number;
  lostTurns: number;
  manoeuvres: number;
  /** How often fixes that had slowly left the car were found out. */
  slips: number;
}

export type FixStatus = 'skipped' | 'untrusted' | 'parked' | 'anchored' | 'init' | 'accepted' | 'rejected';

/** What became of a fix. */
export interface FixOutcome {
  status: FixStatus;
  initMethod?: InitMethod;
  /** How far the fix lay from where the car was thought to be. */
  errorM?: number;
  predictedSigmaM?: number;
  nis?: number;
  /** The filter was moved to coarse fixes that agreed with each other and not with it. */
  relocated?: true;
  /** What the fix did to a stored pose that still waits to be confirmed. */
  pose?: 'doubted' | 'rejected' | 'confirmed';
  integrity?: VerdictWord;
  integrityDetail?: string;
  /** The fixes that were believed since the last gap or jump were false, too. */
  refutesBelieved?: true;
}
