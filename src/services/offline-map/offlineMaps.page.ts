// A page with nothing but the offline maps, for the browser tests. The app does not contain it.
import * as files from '../../platform/files';
import { start } from '../../platform/start';

const load = async () => ({
  files,
  ...(await import('./releases')),
  ...(await import('./activeFiles')),
  ...(await import('./offlineMaps')),
});

declare global {
  var offlineMaps: Awaited<ReturnType<typeof load>>;
}

start().then(async () => {
  globalThis.offlineMaps = await load();
});
