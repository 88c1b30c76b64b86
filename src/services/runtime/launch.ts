import { registerTask } from '../../platform/tasks';
import { vehicleWakeTask, WAKE_TASK } from '../vehicle-wake/wake';
import { getRuntime } from './appRuntime';
import { autoConnect } from './autoConnect';
import { provideServices } from './buildRuntime';

declare global {
  /** For browser tests, and for a look inside while debugging. */
  var __getRuntime: typeof getRuntime | undefined;
}

// What the app needs from its first moment, with screens or without.
provideServices();
registerTask(
  WAKE_TASK,
  vehicleWakeTask(() => ({ ...getRuntime(), autoConnect })),
);
globalThis.__getRuntime = getRuntime;
