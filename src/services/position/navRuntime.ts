import type { NavigatorLink } from '../../nav/mapmatch/host/protocol';
import { WorkerNavigatorHost } from '../../nav/mapmatch/host/workerHost';
import { nowMs } from '../../platform/clock';
import { type GraphBytesReader, graphBytes } from '../../platform/modules/graphBytes';
import { startRuntime } from '../../platform/workerRuntime';
import type { NavigatorServiceDeps } from './service/deps';

/**
 * The main runtime's reader of road-graph files. Null when this device has none: then no second runtime can read
 * them either, and the navigator runs in this one.
 */
export function installGraphBytes(): GraphBytesReader | null {
  if (!globalThis.__zelGraphBytes) graphBytes?.install();
  return globalThis.__zelGraphBytes ?? null;
}

/** Starts the runtime in which the navigator lives; once per process. */
export function startNavigatorWorker(): NavigatorLink & Pick<NavigatorServiceDeps, 'onNavigatorFailure'> {
  const { post, onMessage, onFailure } = startRuntime(
    'nav',
    // biome-ignore lint/style/noRestrictedGlobals: the bundler knows the worker's file by exactly this line
    () => new Worker(new URL('./nav.worker', window.location.href)),
  );
  return { post, onReply: onMessage, onNavigatorFailure: onFailure };
}

/** What the position service needs to run its navigator in a runtime of its own, where the device allows one. */
export function navigatorInWorker(
  error: (text: string) => void,
): Pick<NavigatorServiceDeps, 'navigatorHost' | 'onNavigatorFailure'> {
  if (!installGraphBytes()) return {};
  const { onNavigatorFailure, ...link } = startNavigatorWorker();
  return { navigatorHost: new WorkerNavigatorHost(link, { nowMs, error }), onNavigatorFailure };
}
