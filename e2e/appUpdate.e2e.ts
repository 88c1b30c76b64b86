import { createHash } from 'node:crypto';
import { cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { serve } from '../scripts/serve.mjs';
import { type AppBrowser, buttonIn, launch, PHONE, temporaryFolder } from './browser';

const folder = temporaryFolder();
let server: Awaited<ReturnType<typeof serve>>;
let browser: AppBrowser;

beforeAll(async () => {
  cpSync('build/app', folder, { recursive: true });
  server = await serve({ '/': folder, '/maps/': 'build/maps' });
  browser = await launch();
});
afterAll(async () => {
  await browser.close();
  await server.close();
  rmSync(folder, { recursive: true });
});

/** Gives the served app another id: to running apps it is a newer build then. */
function publishAs(id: string): void {
  const read = (name: string) => readFileSync(join(folder, name), 'utf8');
  const checksum = (text: string) => createHash('sha256').update(text).digest('base64');
  const oldId = JSON.parse(read('build.json')).id;
  const oldPage = read('index.html');
  const page = oldPage.replace(oldId, id);
  const worker = read('serviceWorker.js').replace(checksum(oldPage), checksum(page));
  writeFileSync(join(folder, 'index.html'), page);
  writeFileSync(join(folder, 'serviceWorker.js'), worker.replace(oldId, id));
  writeFileSync(join(folder, 'build.json'), read('build.json').replace(oldId, id));
}

it('restarts into a newer build, also while it still fetches its voice', async () => {
  const page = await browser.open(`${server.url}/more/update`, { size: PHONE });
  await page.evaluate(() => navigator.serviceWorker.ready);
  publishAs('newer');
  // As the browser does by itself now and then.
  await page.evaluate(async () => void (await (await navigator.serviceWorker.getRegistration())!.update()));
  const restart = buttonIn(page, 'Restart to update');
  await restart.waitFor();
  await page.evaluate(() => document.documentElement.classList.add('old'));
  await restart.click();
  // The first app that shows something again: the old one would give way as well, but half a minute later.
  const next = await page.waitForFunction(
    () =>
      document.querySelector('html:not(.old) #root:not(:empty)') &&
      document.querySelector<HTMLMetaElement>('meta[name="build"]')?.content,
  );
  expect(await next.jsonValue()).toContain('newer');
});
