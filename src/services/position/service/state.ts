import type { LatLon } from '../../../nav/geo/frame';
import type { NavigatorHost } from '../../../nav/mapmatch/host/navigatorHost';
import type { ImuSample } from '../../../nav/mapmatch/imu';
import type { EngineState, NavFix } from '../../../nav/mapmatch/inputs';
import type { NavigatorEstimate, NavMode, NavPose } from '../../../nav/mapmatch/navigator/records';
import type { RoadWeights } from '../../../nav/speed/speedAhead';
import { Emitter } from '../../../platform/emitter';
import type { PermissionAnswer } from '../../../platform/permissions';
import type { MapMatchRow, NavEstimateRow } from '../../../triplog/rows';
import type { CanWheelSample } from '../../../vehicle/can/speed/canSpeedFeed';
import type { VehicleLinkCore } from '../../../vehicle/link/vehicleLinkCore';
import type { SensorService } from '../../../vehicle/sensors/service';
import type { RoadGraphEntry, SharedRoadGraph } from '../../offline-map/roadGraphFile';
import type { CalibrationStore, PhoneMount, StoredPose } from '../calibrationStore';
import { InputQueue, type TakenFix } from '../inputs';
import { ManualHold } from '../manualHold';
import { NavigatorNotes } from '../navigatorNotes';
import type { DrawnDot } from '../puck/hypothesis';
import type { RouteCue } from '../puck/routeCue';
import type { AdvanceEvent, ShownPosition } from '../shownPosition';
import { SimulatedOutageTool } from '../simulatedOutage';
import type { LongTasks } from '../timing/longTasks';
import { MapMatchTiming } from '../timing/mapMatchTiming';
import type { Roadside } from './roadside';

export interface NavigatorServiceDeps {
  sensors: Pick<SensorService, 'gnss' | 'imu' | 'want'>;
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
  /** A road graph of its own for the phone-only engine, and that engine. */
  openPhoneGraph?(): RoadGraphEntry | null;
  createPhoneEngine?(graph: RoadGraphEntry['graph'], mount: PhoneMount | null): PhoneEngine;
  canSpeed?: { onSample(listener: (sample: CanWheelSample) => void): () => void };
  permission?: { get(): Promise<PermissionAnswer>; request(): Promise<PermissionAnswer> };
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

type Defaulted = 'error' | 'permission' | 'sharesPosition' | 'longTasks' | 'nowMs' | 'every';

const DEFAULTS: Required<Pick<NavigatorServiceDeps, Defaulted>> = {
  error: (text: string) => console.warn(text),
  permission: { get: async () => GRANTED, request: async () => GRANTED },
  sharesPosition: () => false,
  longTasks: { label: <Result>(_: string, work: () => Result) => work(), endDrive: () => null },
  nowMs: () => Date.now(),
  every: (ms: number, run: () => void) => {
    const timer = setInterval(run, ms);
    return () => clearInterval(timer);
  },
};

/** Carries the car on by the phone's own sensors, for cars that tell nothing. */
export interface PhoneEngine {
  readonly started: boolean;
  readonly mount: PhoneMount | null;
  readonly distanceSinceStartM: number;
  readonly stillForS: number;
  readonly routeState: 'none' | 'following' | 'off';
  setRoute(points: readonly LatLon[] | null): void;
  start(pose: NavPose): void;
  place(pose: NavPose): void;
  onImu(sample: ImuSample): void;
  onFix(fix: NavFix, trusted: boolean): void;
  estimate(): PhoneEstimate | null;
  takeNotes(): string[];
}

export interface PhoneEstimate extends LatLon {
  tUs: number;
  headingRad: number;
  accuracyM: number;
  speedMps?: number;
  alternatives: (LatLon & { weight: number })[];
}

export interface PhoneState {
  /** The developer wants the phone to stand in for a silent car. */
  on: boolean;
  open: { engine: PhoneEngine; graph: RoadGraphEntry; car: string; started: boolean; saved: boolean } | null;
  /** Of a road graph that the engine could not read. */
  failedKey: string | null;
  route: readonly LatLon[] | null;
  notedRoute: PhoneEngine['routeState'];
}

/** What is known of the navigator in use. It ends with that navigator. */
export interface NavigatorRun {
  /** `navigatorRun` writes this one. */
  graph: { key: string; region: string; builtAt: number } | null;
  /** `carMemory`: the key of the car that the navigator is about. */
  car: string | null;
  /** `feeding`: time of the last accepted fix from satellites. */
  acceptedSatelliteUs: number;
  /** `storedPoses` */
  pose: {
    status: NavEstimateRow['parkedPose'];
    /** A start from a stored pose waits for its answer. */
    isStarting: boolean;
    startedParked: boolean;
    /** Wi-Fi puts the car so far from where it was left: the driver is asked. */
    question: { distanceM: number } | null;
    /** The fixes are those of a phone that left the car, so the stored pose stays as it is. */
    keptForCar: boolean;
    notedUnsaved: boolean;
  };
  /** `shownDot` */
  drawn: { mode: NavMode; puck: DrawnDot | null; dot: DrawnDot | null };
}

/**
 * Everything that the parts of the position service share. Each field, or each group, is written by the one module
 * named beside it and read by all.
 */
export interface PositionState {
  readonly deps: NavigatorServiceDeps & typeof DEFAULTS;
  readonly hold: ManualHold;
  readonly notes: NavigatorNotes;
  readonly timing: MapMatchTiming;
  readonly outage: SimulatedOutageTool;
  readonly queue: InputQueue;
  readonly changes: Emitter<[]>;
  readonly advances: Emitter<[AdvanceEvent]>;
  readonly roadside: Roadside | null;

  /** `navigatorService`: an object of its own for each time that sensors and navigator run, null between them. */
  capture: object | null;

  /** `navigatorRun` */
  host: NavigatorHost;
  run: NavigatorRun;

  /** `arrivals`: what came last, before anything was put in order. */
  arrived: {
    engine: EngineState;
    speedUs: number;
    canUs: number;
    movingUs: number;
    fix: TakenFix | null;
    satelliteFix: TakenFix | null;
  };

  /** `feeding`: the last fix that the dot may show as it is. */
  plainFix: TakenFix | null;
  /** `feeding`: feeds that the navigator has not answered, and for how many ticks it has been silent. */
  unanswered: { feeds: number; ticks: number };

  /** `storedPoses` */
  stored: {
    /** The store holds a parked pose of the current car. */
    isParked: boolean;
    /** A copy of what the store holds for one car; null when it has to be read again. */
    copy: { car: string; pose: StoredPose | null } | null;
    /** Where the car stands, for the map, while it is silent. */
    parkedCar: StoredPose | null;
  };

  /** `carMemory` */
  learnt: {
    notedSpeedScale: number | null;
    wheelYawSaved: boolean;
    wheelYaw: boolean;
    exactWheels: boolean;
  };

  /** `phoneDrive` */
  phone: PhoneState;

  /** `placing`: what the driver's placing replaced in the store, for the case that it is taken back. */
  beforePlacing: { car: string; placedAt: number; pose: StoredPose | null } | null;

  /** `outageDrive`: the simulated outage belongs to an emulated drive. */
  outageIsEmulated: boolean;

  /** `navigatorService`: the active route. */
  route: RouteCue | null;

  /** `shownDot` */
  shown: {
    position: ShownPosition | null;
    /** Of the car screen's test drive; it stands before everything else. */
    testDrive: ShownPosition | null;
    setUs: number;
    waitingForCar: boolean;
    /** Time of the estimate that the dot was last drawn at. */
    reckonedUs: number;
    /** The estimate and the plain fix at the last publication. */
    estimate: NavigatorEstimate | null;
    plainFix: TakenFix | null;
    roads: { timestamp: number; weights: RoadWeights } | null;
  };
}

export function newRun(): NavigatorRun {
  return {
    graph: null,
    car: null,
    acceptedSatelliteUs: Number.NEGATIVE_INFINITY,
    pose: {
      status: 'none',
      isStarting: false,
      startedParked: false,
      question: null,
      keptForCar: false,
      notedUnsaved: false,
    },
    drawn: { mode: 'none', puck: null, dot: null },
  };
}

export function newPositionState(given: NavigatorServiceDeps, host: NavigatorHost): PositionState {
  const deps = { ...DEFAULTS, ...given };
  const never = Number.NEGATIVE_INFINITY;
  return {
    deps,
    hold: new ManualHold(deps.calibration, deps.nowMs),
    notes: new NavigatorNotes(deps.note),
    timing: new MapMatchTiming(() => deps.nowUs() / 1000),
    outage: new SimulatedOutageTool(),
    queue: new InputQueue(),
    changes: new Emitter(),
    advances: new Emitter(),
    roadside: null,
    capture: null,
    host,
    run: newRun(),
    arrived: {
      engine: 'unknown',
      speedUs: never,
      canUs: never,
      movingUs: never,
      fix: null,
      satelliteFix: null,
    },
    plainFix: null,
    unanswered: { feeds: 0, ticks: 0 },
    stored: { isParked: false, copy: null, parkedCar: null },
    learnt: {
      notedSpeedScale: null,
      wheelYawSaved: false,
      wheelYaw: false,
      exactWheels: false,
    },
    phone: { on: false, open: null, failedKey: null, route: null, notedRoute: 'none' },
    beforePlacing: null,
    outageIsEmulated: false,
    route: null,
    shown: {
      position: null,
      testDrive: null,
      setUs: never,
      waitingForCar: false,
      reckonedUs: never,
      estimate: null,
      plainFix: null,
      roads: null,
    },
  };
}

const REORDER_US = 300_000;
/** CAN speed is averaged and retimed before it comes. */
const CAN_REORDER_US = 500_000;
const CAN_RECENT_US = 5_000_000;
const ANSWERS_US = 10_000_000;
const MOVED_RECENTLY_US = 60_000_000;

/** How long measurements wait for others of their time. */
export function reorderUs({ deps, arrived, learnt }: PositionState): number {
  const slow = learnt.wheelYaw || deps.nowUs() - arrived.canUs <= CAN_RECENT_US;
  return slow ? CAN_REORDER_US : REORDER_US;
}

export function carAnswers({ deps, arrived }: PositionState): boolean {
  return deps.nowUs() - arrived.speedUs < ANSWERS_US;
}

/** Otherwise its fixes may tell where the driver walks, not where the car is. */
export function isPhoneInCar(s: PositionState): boolean {
  const { engine, movingUs } = s.arrived;
  return carAnswers(s) && (engine === 'engine-running' || s.deps.nowUs() - movingUs < MOVED_RECENTLY_US);
}

/** The car in use, else the one that the link expects. */
export function carOf({ run, deps }: PositionState): string | null {
  return run.car ?? deps.link.expectedCar();
}
