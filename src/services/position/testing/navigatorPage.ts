import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { launch, temporaryFolder } from '../../../../e2e/browser';
import { serve } from '../../../../scripts/serve.mjs';
import { writeServiceWorker } from '../../../../scripts/serviceWorker.mjs';

declare global {
  /** The page's workers, in the order of their start. */
  var workers: Worker[];
}

/** Opens a page as a small app of its own. Where the app's bundler names the workers, here they lie beside the page. */
export async function openNavigatorPage(script: string): Promise<{ page: Page; close(): Promise<void> }> {
  const folder = temporaryFolder();
  await build({
    entryPoints: {
      page: script,
      'nav.worker': 'src/services/position/nav.worker.ts',
      'file.worker': 'src/platform/store/file.worker.ts',
    },
    bundle: true,
    format: 'iife',
    outdir: folder,
    define: { __DEV__: 'false' },
    logLevel: 'warning',
  });
  const nameWorkers = `
    workers = [];
    Worker = class extends Worker { constructor(url) { super(url + ".js"); workers.push(this); } };`;
  const html = `<!DOCTYPE html><title>Navigator</title><head></head><body>
    <script>${nameWorkers}</script><script src="/page.js"></script></body>`;
  writeFileSync(join(folder, 'index.html'), html);
  writeServiceWorker(folder);

  const server = await serve({ '/': folder });
  const browser = await launch();
  return {
    page: await browser.open(server.url),
    async close() {
      await browser.close();
      await server.close();
      rmSync(folder, { recursive: true });
    },
  };
}
