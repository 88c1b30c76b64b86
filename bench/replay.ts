import type { LatLon } from '../src/nav/geo/frame';
import type { TiledRoadGraph } from '../src/nav/mapmatch/graph/roadGraph';
import { LocalNavigatorHost } from '../src/nav/mapmatch/host/localHost';
import type { NavInput } from '../src/nav/mapmatch/host/navigatorHost';
import type { NavFix } from '../src/nav/mapmatch/inputs';
import type { Navigator } from '../src/nav/mapmatch/navigator';
import type { NavConfig } from '../src/nav/mapmatch/navigator/navConfig';
import type { DriverPosition, FixOutcome, NavigatorEstimate } from '../src/nav/mapmatch/navigator/navRecords';
import { puckHypothesis } from '../src/services/position/puck/puckHypothesis';
import { DEFAULT_DEV_SETTINGS } from '../src/services/settings/devSettings';

/** Inputs are handed over in batches, and the position is read after each, as on the phone. */
const BATCH_US = 100_000;
/** Wheel samples arrive at once, while everything else waits this long to be put in order. */
const REORDER_US = 500_000;
/** Of a speed scale that is stored from drive to drive. */
const KNOWN_SCALE_VAR = 2e-4;

export interface ReplayOptions {
  config?: Partial<NavConfig>;
  roads: TiledRoadGraph | null;
  /** Where the driver says the car is, after the first batch, when its speed is known. */
  position?: DriverPosition;
  /** What earlier drives have taught of the car's speed. */
  speedScale?: number;
  onBatch?(tUs: number, estimate: NavigatorEstimate | null, nav: Navigator): void;
  onFix?(fix: NavFix, outcome: FixOutcome): void;
}

/** Feeds a drive to a new navigator, switched as the app is by default. */
export function replay(inputs: readonly NavInput[], options: ReplayOptions): Navigator {
  const host = new LocalNavigatorHost();
  host.setWheelYaw(DEFAULT_DEV_SETTINGS.wheelSpeed && DEFAULT_DEV_SETTINGS.wheelYaw);
  host.create(options.config ?? {}, 'engine-running');
  host.setRoadGraph(options.roads && { graph: options.roads });
  const nav = host.nav!;
  if (options.speedScale) host.setSpeedScalePrior(options.speedScale, KNOWN_SCALE_VAR);
  const wheels = inputs.filter(input => 'wheels' in input);
  let { position } = options;
  let arrived = 0;
  let fed = 0;
  while (fed < inputs.length) {
    const untilUs = inputs[fed].tUs + BATCH_US;
    for (; arrived < wheels.length && wheels[arrived].tUs < untilUs + REORDER_US; arrived++) {
      host.addWheels(wheels[arrived].wheels);
    }
    const from = fed;
    while (fed < inputs.length && inputs[fed].tUs < untilUs) fed++;
    const batch = inputs.slice(from, fed);
    const noteFix = (index: number, outcome: FixOutcome) => {
      const input = batch[index];
      if ('fix' in input) options.onFix?.(input.fix, outcome);
    };
    host.feed(batch, noteFix, ignore);
    if (position) {
      host.setPosition(position);
      position = undefined;
    }
    const estimate = nav.estimate();
    options.onBatch?.(inputs[fed - 1].tUs, estimate, nav);
  }
  return nav;
}

function ignore(): void {}

/** Where the app draws the car: on the likeliest road that runs its way, else where dead reckoning has it. */
export function dotOf(estimate: NavigatorEstimate): LatLon {
  return puckHypothesis(estimate, { allowed: estimate.mode === 'dr', route: null, last: null }) ?? estimate;
}
