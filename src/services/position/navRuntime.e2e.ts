import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, it } from 'vitest';
import { launch, temporaryFolder } from '../../../e2e/browser';
import { serve } from '../../../scripts/serve.mjs';
import { writeServiceWorker } from '../../../scripts/serviceWorker.mjs';
import { CENTRE, followHere, sampleDrive, TOWN, timeless } from '../../nav/mapmatch/host/testing/sampleDrive';

/** The page as a small app of its own. Where the app's bundler names the workers, here they lie beside the page. */
async function buildPage(folder: string): Promise<void> {
  await build({
    entryPoints: {
      page: 'src/services/position/navRuntime.page.ts',
      'nav.worker': 'src/services/position/nav.worker.ts',
      'file.worker': 'src/platform/store/file.worker.ts',
    },
    bundle: true,
    format: 'iife',
    outdir: folder,
    define: { __DEV__: 'false' },
    logLevel: 'warning',
  });
  const nameWorkers =
    'const Plain = Worker; Worker = class extends Plain { constructor(url) { super(url + ".js"); } };';
  const html = `<!DOCTYPE html><title>Navigator</title><head></head><body>
    <script>${nameWorkers}</script><script src="/page.js"></script></body>`;
  writeFileSync(join(folder, 'index.html'), html);
  writeServiceWorker(folder);
}

it('gives the same track in the browser as here, to the last bit', async () => {
  const folder = temporaryFolder();
  await buildPage(folder);
  const server = await serve({ '/': folder });
  const browser = await launch();
  try {
    const page = await browser.open(server.url);
    await page.waitForFunction(() => 'playDrive' in globalThis);
    const batches = sampleDrive();
    const { snapshots, errors } = await page.evaluate(
      ({ batches, roads }) => globalThis.playDrive(batches, roads),
      { batches, roads: { bytes: [...TOWN.bytes], centre: CENTRE } },
    );
    expect(errors).toEqual([]);
    expect(snapshots.map(snapshot => timeless(snapshot!))).toEqual(
      followHere(batches).map(({ snapshot }) => snapshot),
    );
  } finally {
    await browser.close();
    await server.close();
    rmSync(folder, { recursive: true });
  }
});
