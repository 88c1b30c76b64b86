import { registerTask } from '../../platform/tasks';
import { vehicleWakeTask, WAKE_TASK } from '../vehicle-wake/wake';
import { getRuntime, provideRuntime } from './appRuntime';
import { autoConnect } from './autoConnect';
import { buildRuntime } from './buildRuntime';

declare global {
  /** For browser tests, and for a look inside while debugging. */
  var __getRuntime: typeof getRuntime | undefined;
}

// What the app needs from its first moment, with screens or without.
provideRuntime(buildRuntime);
registerTask(
  WAKE_TASK,
  vehicleWakeTask(() => ({ ...getRuntime(), autoConnect })),
);
globalThis.__getRuntime = getRuntime;
