import type { LocalFrame } from '../../geo/frame';
import type { RoadGraph } from '../graph/graphRecords';
import type { ImuSample } from '../imu';
import type { NavFix, NavSpeed, WheelSample } from '../inputs';
import { Rng } from '../particles/rng';
import { type CarOptions, carReadings, DEFAULT_CAR } from './carReadings';
import { cityLegs, type Leg, move, type TrueMotion } from './motion';
import { drivenPath, type MapErrors } from './path';
import { DEFAULT_PHONE, type PhoneOptions, phoneSamples } from './phone';
import type { RouteStep } from './route';
import { DEFAULT_SATELLITES, type SatelliteOptions, satelliteFixes } from './satellites';

export { truePoseAt } from './motion';
export { routeThrough, wander } from './route';
export type { Interference } from './satellites';

const USUAL_MAP_ERROR_M = 2.5;

export interface DriveOptions extends MapErrors {
  /** The same seed gives the same drive. */
  seed?: number;
  startUs?: number;
  /** How the car moves along its route; by itself it waits at some junctions. */
  legs?: readonly Leg[];
  phone?: Partial<PhoneOptions>;
  car?: Partial<CarOptions>;
  satellites?: Partial<SatelliteOptions>;
}

export type DriveInput = { tUs: number } & (
  | { imu: ImuSample }
  | { obd: NavSpeed }
  | { wheels: WheelSample }
  | { fix: NavFix }
);

export interface Drive {
  /** Everything the phone and the car said, in order of time. */
  inputs: DriveInput[];
  truth: TrueMotion;
}

/**
 * Drives a route and returns what a phone in the car and the car itself would have reported, each with the
 * errors it really has, beside the true motion.
 */
export function simulateDrive(
  graph: RoadGraph & { frame: LocalFrame },
  route: readonly RouteStep[],
  options: DriveOptions = {},
): Drive {
  // Each source has its own chance, so that other errors of one leave the others as they were.
  const seed = 1000 * (options.seed ?? 1);
  const path = drivenPath(graph, route, { mapErrorM: USUAL_MAP_ERROR_M, ...options });
  const legs = options.legs ?? cityLegs(graph, path, new Rng(seed));
  const truth = move(graph, path, { legs, startUs: options.startUs ?? 1_000_000 });
  const imu = phoneSamples(truth, { ...DEFAULT_PHONE, ...options.phone }, new Rng(seed + 1));
  const { speeds, wheels } = carReadings(truth, { ...DEFAULT_CAR, ...options.car }, new Rng(seed + 2));
  const fixes = satelliteFixes(truth, { ...DEFAULT_SATELLITES, ...options.satellites }, new Rng(seed + 3));
  const inputs: DriveInput[] = [
    ...speeds.map(obd => ({ tUs: obd.tUs, obd })),
    ...wheels.map(sample => ({ tUs: sample.tUs, wheels: sample })),
    ...imu.map(sample => ({ tUs: sample.tUs, imu: sample })),
    ...fixes.map(fix => ({ tUs: fix.tUs, fix })),
  ];
  return { inputs: inputs.sort((a, b) => a.tUs - b.tUs), truth };
}
