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

type Measure = (page: Page, browser: AppBrowser) => Promise<void>;

/** Builds one of the browser tests' pages, and measures it in a phone's window. */
export async function onPage(name: string, options: PageOptions, measure: Measure): Promise<void> {
  const folder = temporaryFolder();
  try {
    await buildPage(name, folder, { twins: options.twins });
    await onBuiltPage(folder, options, measure);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

export async function onBuiltPage(
  folder: string,
  { path = '/', scripts = [] }: PageOptions,
  measure: Measure,
): Promise<void> {
  const server = await serve({ '/': folder, '/maps/': 'build/maps' });
  const browser = await launch({ paints: true });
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
  }
}
