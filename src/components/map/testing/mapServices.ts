import { Emitter } from '../../../platform/emitter';
import { PuckFeeder } from '../../../services/position/puck/puckFeeder';
import type { AdvanceEvent, ShownPosition } from '../../../services/position/shownPosition';
import type { RouteSnapshot } from '../../../services/routing/routeSnapshot';
import { type AppRuntime, provideRuntime } from '../../../services/runtime/appRuntime';

interface Known {
  position: ShownPosition | null;
  route: RouteSnapshot | null;
  parkedCar: ShownPosition | null;
}

export interface MapServices {
  known: Readonly<Known>;
  /** Publishes what the services know from now on. */
  know(change: Partial<Known>): void;
  /** The newest estimate, which leads the puck. */
  advance(event: AdvanceEvent): void;
  /** The alternatives that were taken, by their places in the list. */
  chosen: number[];
}

/** Gives all maps services that know what they are told, with the app's own puck feeder. */
export function provideMapServices(): MapServices {
  const known: Known = { position: null, route: null, parkedCar: null };
  const chosen: number[] = [];
  const changed = new Emitter();
  const advanced = new Emitter<[AdvanceEvent]>();
  const position = {
    getSnapshot: () => known.position,
    subscribe: changed.on,
    onAdvance: advanced.on,
    getParkedCar: () => known.parkedCar,
  };
  const routes = {
    getSnapshot: () => known.route,
    subscribe: changed.on,
    chooseAlternative: (index: number) => void chosen.push(index),
  };
  const settings = { showParticles: false };
  const puckFeed = new PuckFeeder({ position });
  puckFeed.start();
  const runtime = {
    position,
    routes,
    puckFeed,
    sensors: { imu: new Emitter() },
    getDevSettings: () => settings,
    subscribeDevSettings: () => () => {},
  };
  provideRuntime(() => runtime as unknown as AppRuntime);
  return {
    known,
    know(change) {
      Object.assign(known, change);
      changed.emit();
    },
    advance: event => advanced.emit(event),
    chosen,
  };
}
