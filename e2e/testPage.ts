import { rmSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { serve } from '../scripts/serve.mjs';
import { type AppBrowser, launch, temporaryFolder, type View } from './browser';
import { buildPage, started } from './buildPage';

/**
 * Before the tests of this file, builds `e2e/NAME.page.tsx` (or `.ts`) and starts a browser. Then
 * `app.open({ size: PHONE, dark: true, language: 'uk' })` gives the page as it is on a new device.
 *
 * The page's file is like any of the app's: the device is ready when it loads, and it is the real one. It shows a
 * component with `show`, and puts what the tests call into a global value.
 */
export function testPage(
  name: string,
  { args, paints, isKept, folders, twins }: TestPageOptions = {},
): TestPage {
  const folder = temporaryFolder();
  let server: Awaited<ReturnType<typeof serve>> | undefined;
  let page: Page | undefined;
  const app = {
    async open({ path = '/', ...view } = {}) {
      await page?.close();
      await server?.close();
      // A port of its own makes another origin, which has stored nothing yet.
      server = await serve({ '/': folder, ...folders }, { compresses: false });
      page = await app.browser.open(server.url + path, view);
      return started(page).catch(error => {
        throw new Error(`${name}.page did not start: ${app.browser.errors.join('\n') || error.message}`);
      });
    },
  } as TestPage;

  beforeAll(async () => {
    await buildPage(name, folder, { twins });
    app.browser = await launch({ args, paints });
    if (!isKept) await app.browser.context.addInitScript(forgetPages);
  });
  afterAll(async () => {
    await app.browser.close();
    await server?.close();
    rmSync(folder, { recursive: true });
  });
  return app;
}

/** In the page: what a browser lacks in a private window. */
export function forgetPages(): void {
  Reflect.deleteProperty(Navigator.prototype, 'serviceWorker');
}

interface TestPageOptions {
  /** Arguments for the browser's command line. */
  args?: string[];
  /** As in `launch`. */
  paints?: boolean;
  /** The browser keeps the page for use without a network, which takes it as long as loading it. */
  isKept?: boolean;
  /** Served beside the page, by their addresses: `{ '/maps/': 'build/maps' }`. */
  folders?: Record<string, string>;
  /** Platform modules whose in-memory twins the page gets: `['device', 'modules/positionShare']`. */
  twins?: string[];
}

interface TestPage {
  /** There from `beforeAll` on. */
  browser: AppBrowser;
  /** Closes the page that was open before. */
  open(view?: View & { path?: string }): Promise<Page>;
}
