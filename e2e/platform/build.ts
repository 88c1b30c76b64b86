import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { writeServiceWorker } from '../../scripts/serviceWorker.mjs';

const WORKERS = {
  'file.worker': 'src/platform/store/file.worker.ts',
  'echo.worker': 'e2e/platform/echo.worker.ts',
};

/**
 * Builds the test page as a small app of its own, with a service worker. The app's bundler takes the workers'
 * names from the code; here they are files beside the page.
 */
export async function buildPlatformPage(
  folder: string,
  { message }: { message?: string } = {},
): Promise<void> {
  await build({
    entryPoints: { page: 'e2e/platform/page.ts', ...WORKERS },
    bundle: true,
    format: 'iife',
    outdir: folder,
    define: { __DEV__: 'false' },
    logLevel: 'warning',
  });
  const nameWorkers =
    'const Plain = Worker; Worker = class extends Plain { constructor(url) { super(url + ".js"); } };';
  const html = readFileSync('public/index.html', 'utf8')
    .replace('%WEB_TITLE%', message ?? 'Test page')
    .replace(/<link .*>/g, '')
    .replace('</body>', `<script>${nameWorkers}</script><script src="/page.js"></script></body>`);
  writeFileSync(join(folder, 'index.html'), html);
  writeServiceWorker(folder, { message });
}

/** Waits until `start` is done. */
export async function started(page: Page): Promise<Page> {
  await page.waitForFunction(() => 'platform' in globalThis);
  return page;
}
