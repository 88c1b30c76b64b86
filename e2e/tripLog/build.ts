import { build } from 'esbuild';
import { writeServiceWorker } from '../../scripts/serviceWorker.mjs';
import { buildPlatformPage } from '../platform/build';

/** The platform layer's test page, with the trip log in it. */
export async function buildTripLogPage(folder: string): Promise<void> {
  await buildPlatformPage(folder);
  await build({
    entryPoints: { page: 'e2e/tripLog/page.ts' },
    bundle: true,
    format: 'iife',
    outdir: folder,
    define: { __DEV__: 'false' },
    logLevel: 'warning',
  });
  // It vouches for every file as it is now.
  writeServiceWorker(folder);
}
