import { registerTask } from '../../platform/tasks';
import { vehicleWakeTask, WAKE_TASK } from '../vehicle-wake/wake';
import { getRuntime, provideRuntime } from './appRuntime';
import { autoConnect } from './autoConnect';
import { buildRuntime } from './buildRuntime';

// What the app needs from its first moment, with screens or without.
provideRuntime(buildRuntime);
registerTask(
  WAKE_TASK,
  vehicleWakeTask(() => ({ ...getRuntime(), autoConnect })),
);
