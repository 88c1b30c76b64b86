import { useRef, useSyncExternalStore } from 'react';
import type { RouteSnapshot } from '../services/routing/routeSnapshot';
import { type AppRuntime, getRuntime } from '../services/runtime/appRuntime';
import type { DevSettings } from '../services/settings/devSettings';
import type { ShareSnapshot } from '../services/sharing/positionShareService';
import type { Source } from '../services/source';
import type { RecorderSnapshot } from '../triplog/tripRecorder';
import type { TripUploadSnapshot } from '../triplog/upload/tripUploader';
import type { LinkSnapshot } from '../vehicle/link/linkSnapshot';
import type { SensorSnapshot } from '../vehicle/sensors/service';

export function useRuntime(): AppRuntime {
  return getRuntime();
}

export function useVehicleLinkSnapshot(): LinkSnapshot {
  return useSnapshot(useRuntime().link);
}

/** Draws again only when the selected value is another one: select what the snapshot holds, build nothing new. */
export function useVehicleLinkValue<Value>(select: (snapshot: LinkSnapshot) => Value): Value {
  return useValue(useRuntime().link, select);
}

export function useRecorderSnapshot(): RecorderSnapshot {
  return useSnapshot(useRuntime().recorder);
}

/** Selects like `useVehicleLinkValue`. */
export function useRecorderValue<Value>(select: (snapshot: RecorderSnapshot) => Value): Value {
  return useValue(useRuntime().recorder, select);
}

export function useSensorSnapshot(): SensorSnapshot {
  return useSnapshot(useRuntime().sensors);
}

/** Selects like `useVehicleLinkValue`. */
export function useSensorValue<Value>(select: (snapshot: SensorSnapshot) => Value): Value {
  return useValue(useRuntime().sensors, select);
}

export function useRouteSnapshot(): RouteSnapshot | null {
  return useSnapshot(useRuntime().routes);
}

export function useShareSnapshot(): ShareSnapshot {
  return useSnapshot(useRuntime().share);
}

/** Null in builds without a server for trip files. */
export function useUploadSnapshot(): TripUploadSnapshot | null {
  return useSnapshot(useRuntime().uploader ?? NO_UPLOADER);
}

const NO_UPLOADER: Source<null> = { getSnapshot: () => null, subscribe: () => () => {} };

export function useDevSettings(): DevSettings {
  const { subscribeDevSettings, getDevSettings } = useRuntime();
  return useSyncExternalStore(subscribeDevSettings, getDevSettings, getDevSettings);
}

function useSnapshot<Snapshot>({ subscribe, getSnapshot }: Source<Snapshot>): Snapshot {
  return useSyncExternalStore(subscribe, getSnapshot, getSnapshot);
}

function useValue<Snapshot, Value>(service: Source<Snapshot>, select: (snapshot: Snapshot) => Value): Value {
  const get = () => select(service.getSnapshot());
  return useSyncExternalStore(service.subscribe, get, get);
}

/**
 * For `useNews`: two snapshots are the same to a component that shows the same of both. Every value that it shows has to
 * be listed: others stand still on the screen.
 */
export function sameBy<Snapshot>(
  shown: (snapshot: Snapshot) => readonly unknown[],
): (before: Snapshot, now: Snapshot) => boolean {
  return (before, now) => {
    if (before === now) return true;
    const values = shown(now);
    return shown(before).every((value, i) => Object.is(value, values[i]));
  };
}

/**
 * A service's last snapshot that was news to the component: those that are the `same` to it don't draw it again, nor does one
 * that goes back to what it shows before it was drawn.
 */
export function useNews<Snapshot>(
  { subscribe, getSnapshot }: Source<Snapshot>,
  isSame: (before: Snapshot, now: Snapshot) => boolean,
): Snapshot {
  const known = useRef<{ drawn?: { snapshot: Snapshot }; seen?: { snapshot: Snapshot } }>({}).current;
  const get = () => {
    const snapshot = getSnapshot();
    const same = [known.drawn, known.seen].find(before => before && isSame(before.snapshot, snapshot));
    known.seen = same ?? { snapshot };
    return known.seen.snapshot;
  };
  const snapshot = useSyncExternalStore(subscribe, get, get);
  known.drawn = known.seen;
  return snapshot;
}
