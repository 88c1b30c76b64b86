import type { NavigatorLink } from '../../nav/mapmatch/host/protocol';
import { type GraphBytesReader, graphBytes } from '../../platform/modules/graphBytes';
import { startRuntime } from '../../platform/runtime';

/**
 * The main runtime's reader of road-graph files. Null when this device has none: then no second runtime can read
 * them either, and the navigator runs in this one.
 */
export function installGraphBytes(): GraphBytesReader | null {
  if (!globalThis.__zelGraphBytes) graphBytes?.install();
  return globalThis.__zelGraphBytes ?? null;
}

/** Starts the runtime in which the navigator lives; once per process. */
export function startNavigatorWorker(): NavigatorLink {
  const { post, onMessage } = startRuntime(
    'nav',
    // biome-ignore lint/style/noRestrictedGlobals: the bundler knows the worker's file by exactly this line
    () => new Worker(new URL('./nav.worker', window.location.href)),
  );
  return { post, onReply: onMessage };
}
