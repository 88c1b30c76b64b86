import type { EngineState, WheelSample } from '../inputs';
import type { NavConfig } from '../navigator/navConfig';
import type { DriverPosition, FixOutcome, NavPose } from '../navigator/navRecords';
import type { MapMatchConfig } from '../particles/mapMatchConfig';
import type { WheelYawCalibration } from '../wheelYawCalibrator';
import type { MatcherTimes, RoadGraphFile } from './navigatorHost';
import type { PackedInputs } from './packedInputs';
import type { NavigatorSnapshot } from './snapshot';

/** A road graph by the file that the worker opens for itself. */
export interface RoadGraphRequest extends RoadGraphFile {
  key: string;
}

/** What is answered. The id comes back with the reply. */
export type NavRequest =
  | { kind: 'seedWheelYaw'; id: number; start: WheelYawCalibration }
  | { kind: 'startFromPose'; id: number; pose: NavPose }
  | { kind: 'answerPose'; id: number; here: boolean }
  | { kind: 'feed'; id: number; packed: PackedInputs; particles: boolean };

/** What the main runtime tells the worker, in this order and copied deeply. */
export type NavMessage =
  | { kind: 'create'; navId: number; config: Partial<NavConfig>; engine: EngineState }
  | { kind: 'drop' }
  | { kind: 'roadGraph'; graph: RoadGraphRequest | null; config?: Partial<MapMatchConfig> }
  | { kind: 'engine'; state: EngineState }
  | { kind: 'wheelYaw'; on: boolean; exact: boolean }
  | { kind: 'wheels'; sample: WheelSample }
  | { kind: 'speedScalePrior'; ks: number; ksVar: number }
  | { kind: 'position'; position: DriverPosition }
  | NavRequest;

export type AppliedFix = [index: number, outcome: FixOutcome, trusted: boolean];

export interface NavReply extends MatcherTimes {
  /** 0 when nobody asked: then the reply brings an error. */
  id: number;
  /** The navigator that was asked; a newer one may have taken its place meanwhile. */
  navId: number;
  answer?: boolean;
  fixes?: AppliedFix[];
  error?: string;
  snapshot: NavigatorSnapshot | null;
  wheels: { turnsUs: number; calibration: WheelYawCalibration | null };
}

/** The main runtime's end of the line to the worker. */
export interface NavigatorLink {
  post(message: NavMessage): void;
  onReply(listener: (reply: NavReply) => void): void;
}
