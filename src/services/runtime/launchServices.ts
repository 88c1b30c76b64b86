import { build } from '../../platform/device';
import { registerTask } from '../../platform/tasks';
import { iosDriveWake, vehicleWakeTask, WAKE_TASK } from '../vehicle-wake/wake';
import { getRuntime } from './appRuntime';
import { autoConnect } from './autoConnect';
import { provideServices } from './buildRuntime';

declare global {
  /** For browser tests, and for a look inside while debugging. */
  var __getRuntime: typeof getRuntime | undefined;
}

// What the app needs from its first moment, with screens or without.
provideServices();
const wakeTask = build.platform === 'ios' ? iosDriveWake : vehicleWakeTask;
registerTask(
  WAKE_TASK,
  wakeTask(() => ({ ...getRuntime(), autoConnect })),
);
globalThis.__getRuntime = getRuntime;
