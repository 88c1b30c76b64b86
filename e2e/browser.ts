import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { findBrowser } from '../scripts/browser.mjs';
import { serve } from '../scripts/serve.mjs';

/** Where `npm start` and `npm test` put what they build. */
const APP = 'build/app';
const MAPS = 'build/maps';

export interface AppBrowser {
  context: BrowserContext;
  /** A new page; what it throws or logs as an error goes into `errors`. */
  open(url: string): Promise<Page>;
  errors: string[];
  close(): Promise<void>;
}

/** Serves the exported app with its demo region, as `npm start` does. */
export function serveApp(): ReturnType<typeof serve> {
  if (!existsSync(join(APP, 'index.html')))
    throw new Error('The app is not built yet: run "npm start" or "npm test".');
  return serve({ '/': APP, '/maps/': MAPS });
}

/**
 * Starts a browser whose profile lies on the disk, like a user's: without one it keeps files in memory.
 * The profile is thrown away at the end unless the caller names one.
 */
export async function launch({ profile }: { profile?: string } = {}): Promise<AppBrowser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('No browser found: name one in the setting VUROV_BROWSER.');
  const folder = profile ?? temporaryFolder();
  const context = await chromium.launchPersistentContext(folder, {
    executablePath,
    // The map needs WebGL, which a machine without a graphics card draws in software.
    args: ['--use-angle=swiftshader', '--enable-unsafe-swiftshader'],
    chromiumSandbox: process.getuid?.() !== 0,
  });
  const errors: string[] = [];
  context.on('weberror', error => errors.push(String(error.error())));
  context.on('console', message => message.type() === 'error' && errors.push(message.text()));
  return {
    context,
    errors,
    async open(url) {
      const page = await context.newPage();
      await page.goto(url);
      return page;
    },
    async close() {
      await context.close();
      if (!profile) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export function temporaryFolder(): string {
  return mkdtempSync(join(tmpdir(), 'vurov-'));
}
