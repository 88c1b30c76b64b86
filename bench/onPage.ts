import { rmSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { type AppBrowser, launch, PHONE, temporaryFolder } from '../e2e/browser';
import { buildPage, started } from '../e2e/buildPage';
import { serve } from '../scripts/serve.mjs';

interface PageOptions {
  path?: string;
  /** Platform modules whose in-memory twins the page gets. */
  twins?: string[];
  /** Run before the page's own code. */
  scripts?: (() => void)[];
}

/** Builds one of the browser tests' pages, and measures it in a phone's window. */
export async function onPage(
  name: string,
  { path = '/', twins, scripts = [] }: PageOptions,
  measure: (page: Page, browser: AppBrowser) => Promise<void>,
): Promise<void> {
  const folder = temporaryFolder();
  await buildPage(name, folder, { twins });
  const server = await serve({ '/': folder, '/maps/': 'build/maps' });
  const browser = await launch();
  try {
    await browser.context.grantPermissions(['geolocation']);
    const before = async (page: Page) => {
      // Functions that go into the page carry their names along with a helper of the compiler's.
      await page.addInitScript('globalThis.__name = run => run');
      for (const script of scripts) await page.addInitScript(script);
    };
    await measure(await started(await browser.open(server.url + path, { size: PHONE, before })), browser);
  } finally {
    await browser.close();
    await server.close();
    rmSync(folder, { recursive: true });
  }
}
