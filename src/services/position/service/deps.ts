import type { OpenRoads } from '../../../nav/mapmatch/graph/openRoads';
import type { NavigatorHost } from '../../../nav/mapmatch/host/navigatorHost';
import type { InstalledCameras } from '../../../nav/speed/cameraSource';
import { every } from '../../../platform/every';
import type { PermissionAnswer } from '../../../platform/permissions';
import type { MapMatchRow, NavEstimateRow } from '../../../triplog/rows';
import type { CanWheelSample } from '../../../vehicle/can/speed/canSpeedFeed';
import type { VehicleLinkCore } from '../../../vehicle/link/vehicleLinkCore';
import type { SensorService } from '../../../vehicle/sensors/service';
import type { SharedRoadGraph } from '../../offline-map/roadGraphFile';
import type { CalibrationStore } from '../calibrationStore';
import type { LongTasks } from '../timing/longTasks';
import { type SideWork, sideWork } from './sideWork';

export interface NavigatorServiceDeps {
  sensors: Pick<SensorService, 'gnss' | 'imu' | 'collectImu' | 'want'>;
  link: Pick<VehicleLinkCore, 'onSpeed' | 'onEngineState' | 'expectedCar' | 'getSnapshot'>;
  calibration: CalibrationStore;
  /** Monotonic: the clock of all measurements. */
  nowUs(): number;
  /** A line for the trip log, and for nowhere else: it may name the car and its place. */
  note(text: string): void;
  /** Hears what failed. The service goes on without it. */
  error?(text: string): void;
  /** The navigator in its own runtime, with word of that runtime's end. Without one it runs in this runtime. */
  navigatorHost?: NavigatorHost;
  onNavigatorFailure?(listener: (reason: string) => void): void;
  roadGraph?: { current(): SharedRoadGraph | null; subscribe(listener: () => void): () => void };
  /** Road graphs of their own for the phone-only engine, and for speed limits and cameras. */
  openPhoneGraph?(): OpenRoads | null;
  openLimitGraph?(): OpenRoads | null;
  /** The speed cameras of the installed maps. */
  cameras?(): InstalledCameras | null;
  canSpeed?: { onSample(listener: (sample: CanWheelSample) => void): () => void };
  permission?: { get(): Promise<PermissionAnswer>; request(): Promise<PermissionAnswer> };
  /** Hears that the car is somewhere else than where it was parked, and that only the driver or satellites know where. */
  poseBehind?(): void;
  /** While the app hands its position to the phone, the phone hands it back as a fix. */
  sharesPosition?(): boolean;
  longTasks?: Pick<LongTasks, 'label' | 'endDrive'>;
  log?(row: NavEstimateRow): void;
  logMapMatch?(row: MapMatchRow): void;
  /** UTC. */
  nowMs?(): number;
  /** A repeating timer; returns its end. */
  every?(ms: number, run: () => void): () => void;
}

const GRANTED: PermissionAnswer = { granted: true, status: 'granted', canAskAgain: true, expires: 'never' };

type Defaulted = 'error' | 'permission' | 'poseBehind' | 'sharesPosition' | 'longTasks' | 'nowMs' | 'every';

export type CompleteDeps = NavigatorServiceDeps &
  Required<Pick<NavigatorServiceDeps, Defaulted>> & { aside: SideWork };

const DEFAULTS: Pick<CompleteDeps, Defaulted> = {
  error: (text: string) => console.warn(text),
  permission: { get: async () => GRANTED, request: async () => GRANTED },
  poseBehind: () => {},
  sharesPosition: () => false,
  longTasks: { label: <Result>(_: string, work: () => Result) => work(), endDrive: () => null },
  nowMs: () => Date.now(),
  every,
};

export function withDefaults(deps: NavigatorServiceDeps): CompleteDeps {
  const complete = { ...DEFAULTS, ...deps };
  const { note, log, logMapMatch } = complete;
  const aside = sideWork(complete.error);
  return {
    ...complete,
    aside,
    note: text => aside('notes', () => note(text)),
    log: log && (row => aside('trip rows', () => log(row))),
    logMapMatch: logMapMatch && (row => aside('trip rows', () => logMapMatch(row))),
  };
}
