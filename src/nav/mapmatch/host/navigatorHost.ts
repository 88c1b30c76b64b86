import type { LatLon } from '../../geo/frame';
import type { ImuSample } from '../imu';
import type { EngineState, NavFix, NavSpeed, WheelSample } from '../inputs';
import type { Navigator } from '../navigator';
import type { NavConfig } from '../navigator/navConfig';
import type { DriverPosition, FixOutcome, NavPose } from '../navigator/navRecords';
import type { NavRoadGraph } from '../navigator/roads';
import type { MapMatchConfig } from '../particles/mapMatchConfig';
import type { WheelYawCalibration } from '../wheelYawCalibrator';

/** One input of a feed. */
export type NavInput = { tUs: number } & (
  | { fix: NavFix }
  | { wheels: WheelSample }
  | { imu: ImuSample }
  | { obd: NavSpeed }
);

/** The road graph of a region: as opened for this runtime, and as a file for others. */
export interface RoadGraphEntry {
  /** Names the file's content. */
  key: string;
  graph: NavRoadGraph;
  file?: RoadGraphFile;
}

export interface RoadGraphFile {
  /** Plain path, without a scheme. */
  path: string;
  /** Middle of the region. */
  centre: LatLon;
}

/** Durations in milliseconds of the map matcher's work. Whoever reads the lists empties them. */
export interface MatcherTimes {
  updateTimes: number[];
  startTimes: number[];
}

/** What a navigator tells of itself in plain values. */
export type NavigatorFacts = Pick<
  Navigator,
  | 'mode'
  | 'lastTrustedFixUs'
  | 'distanceSinceTrustedM'
  | 'params'
  | 'gnssLagS'
  | 'gnssLagEstimate'
  | 'gyroRest'
  | 'refusedFix'
  | 'stats'
  | 'initialization'
  | 'parkedPose'
  | 'restsOnStoredPose'
  | 'drivePose'
>;

/** What can be read of a navigator, wherever it runs. */
export type NavigatorView = NavigatorFacts &
  Pick<Navigator, 'estimate' | 'trustAt' | 'mapMatchParticles'> & {
    readonly mapMatcher: MatcherTimes | null;
  };

/** `index` is the fix's place among the inputs; `trusted` says that satellites may be believed at this moment. */
export type OnFix = (index: number, outcome: FixOutcome, trusted: boolean) => void;
export type OnAnswer = (yes: boolean) => void;

/**
 * Runs a navigator, in this runtime or in another one. Callbacks come before the call returns or later, in the
 * order of the calls.
 */
export interface NavigatorHost {
  readonly nav: NavigatorView | null;
  /** Time of the last turn rate that came from the wheels. */
  readonly wheelTurnsUs: number;
  /** Null while the wheels are not used. */
  readonly wheelYaw: WheelYawCalibration | null;

  create(config: Partial<NavConfig>, engine: EngineState): void;
  drop(): void;
  setRoadGraph(entry: RoadGraphEntry | null, config?: Partial<MapMatchConfig>): void;
  setEngine(state: EngineState): void;
  /** `exact` wheels are an emulated car's. */
  setWheelYaw(on: boolean, exact?: boolean): void;
  seedWheelYaw(calibration: WheelYawCalibration, onAnswer: OnAnswer): void;
  /** Each wheel sample on arrival; it comes once more, in order of time, among the inputs of a feed. */
  addWheels(sample: WheelSample): void;
  setSpeedScalePrior(ks: number, ksVar: number): void;
  setPosition(position: DriverPosition): void;
  startFromPose(pose: NavPose, onAnswer: OnAnswer): void;
  answerPose(here: boolean, onAnswer: OnAnswer): void;
  /** Inputs in order of time. `done` comes in any case. */
  feed(inputs: readonly NavInput[], onFix: OnFix, done: () => void): void;
}
