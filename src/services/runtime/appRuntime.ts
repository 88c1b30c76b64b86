import type { Unsubscribe } from '../../platform/emitter';
import type { TripRecorder } from '../../triplog/tripRecorder';
import type { TripUploader } from '../../triplog/upload/tripUploader';
import type { CanWheelSpeed } from '../../vehicle/can/canWheelSpeed';
import type { VehicleLinkCore } from '../../vehicle/link/vehicleLinkCore';
import type { SensorService } from '../../vehicle/sensors/service';
import type { AppHealth } from '../health/appHealth';
import type { NavigatorService } from '../position/navigatorService';
import type { OnTheWay } from '../position/onTheWay';
import type { PuckFeeder } from '../position/puck/puckFeeder';
import type { RouteService } from '../routing/routeService';
import type { DevSettings } from '../settings/devSettings';
import type { PositionShareService } from '../sharing/positionShareService';
import type { WakeSetup } from '../vehicle-wake/wakeSetup';

/** The services that run as long as the app does. */
export interface AppRuntime extends Pick<CanWheelSpeed, 'canAuto' | 'canDiscovery' | 'canProbation'> {
  link: VehicleLinkCore;
  sensors: SensorService;
  recorder: TripRecorder;
  /** Null in builds without a server for trip files. */
  uploader: TripUploader | null;
  position: NavigatorService;
  puckFeed: PuckFeeder;
  routes: RouteService;
  health: AppHealth;
  onTheWay: OnTheWay;
  share: PositionShareService;
  wakeSetup: WakeSetup;
  /** The same object until a setting changes. */
  getDevSettings: () => DevSettings;
  setDevSettings(patch: Partial<DevSettings>): void;
  subscribeDevSettings: (listener: () => void) => Unsubscribe;
  /** Whether a car's screen shows the map, which keeps the services at work while the phone's own is dark. */
  setCarScreen(on: boolean): void;
}

interface Provider {
  build(): AppRuntime;
  /** What must not begin before everybody can ask for the services. */
  begin?(runtime: AppRuntime): void;
}

let provider: Provider | null = null;
let built: { runtime: AppRuntime } | { error: unknown } | null = null;

/**
 * Names who builds the services, once they are asked for. Screens then know only this file, not all that the services
 * are made of, and a test or a page of its own can give them services of its own.
 */
export function provideRuntime(build: Provider['build'], begin?: Provider['begin']): void {
  provider = { build, begin };
  built = null;
}

/** Builds the services on the first call. All callers share them. */
export function getRuntime(): AppRuntime {
  if (!provider) throw new Error('Nobody provides the services: call provideRuntime first.');
  if (!built) {
    built = attempt(provider.build);
    if ('runtime' in built) provider.begin?.(built.runtime);
  }
  // Some services may have started before the failure: another try would start them twice.
  if ('error' in built) throw built.error;
  return built.runtime;
}

function attempt(build: Provider['build']) {
  try {
    return { runtime: build() };
  } catch (error) {
    return { error };
  }
}
