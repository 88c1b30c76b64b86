import type { LatLon } from '../../nav/geo/frame';
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import type { MapMatchState } from '../../nav/mapmatch/particles/filterOutput';
import type { CameraAhead, SpeedLimit } from '../../nav/speed/speedAhead';

/** A fix as it came, whatever the navigator made of it. */
export interface RawFix extends LatLon {
  /** 9999 when the fix tells none. */
  accuracyM: number;
  /** UTC ms of the fix. */
  timestamp: number;
}

/** Where the car is, and what that rests on. Times are UTC ms. */
export interface PlainDot extends LatLon {
  headingRad?: number;
  headingSigmaRad?: number;
  speedMps?: number;
  /** The phone feels that the car drives, though nobody tells how fast. */
  isUnderWay?: true;
  /** Radius of the dot's uncertainty. */
  accuracyM: number;
  timestamp: number;
  /** Who speaks for the car: the driver, dead reckoning, dead reckoning with satellites, a plain fix. */
  source: 'manual' | 'dr' | 'fused' | 'gnss';
  /** What the satellites are worth just now. */
  trust: TrustState;
  lastTrustedFixAt?: number;
  distanceSinceTrustedM?: number;
  /** The last fix, Wi-Fi ones included. */
  rawGnss?: RawFix;
  /** The last fix from satellites. */
  satelliteFix?: RawFix;
  /** Other places where the car may be. */
  alternatives?: (LatLon & { weight: number })[];
  /** Carried on without the car's speed. */
  phoneOnly?: true;
  mapMatch?: MapMatchState;
  parkedOffRoad?: true;
  /** Still the place where the car was left. */
  restsOnParkedPose?: true;
  /** Metres driven since the driver last placed the car or answered a question about it. */
  sinceDriverM?: number;
}

/** The dot: the one position that the whole app shows, speaks about and shares, with what is around it. */
export interface ShownPosition extends PlainDot {
  speedLimit?: SpeedLimit;
  cameraAhead?: CameraAhead;
  simulatedOutage?: SimulatedOutageInfo;
  /** The driver is asked whether the car still stands where it was left. */
  poseQuestion?: { distanceM: number };
  /** The driver put the car on the map. */
  manual?: { placedAt: number; confirmedAt: number; asking: boolean };
  waitingForCar?: true;
  testDrive?: true;
}

/** How well the dot does while a developer withholds the satellites. */
export interface SimulatedOutageInfo {
  startedAt: number;
  distanceM?: number;
  /** The withheld truth. */
  gnss?: RawFix;
  errorM?: number;
  maxErrorM?: number;
  emulated: boolean;
}

/** The navigator's newest estimate: it leads the dot between two publications. */
export interface AdvanceEvent extends LatLon {
  headingRad?: number;
  speedMps?: number;
  tUs: number;
}
