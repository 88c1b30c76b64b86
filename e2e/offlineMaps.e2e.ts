/*
 * Runs the offline map code in a real browser against a local server that offers the built test
 * page and a copy of the built maps. The tests share the server, the maps folder and one browser
 * profile, so their order counts: the first installs the region, and the last updates that same
 * region to a newer release. Each test launches a browser on the profile, and afterAll closes the
 * one that the last test leaves open.
 */
import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { serve } from '../scripts/serve.mjs';
import { contents, makeRelease, type Release } from '../src/services/offline-map/testing/mapServer';
import { type AppBrowser, launch, temporaryFolder } from './browser';
import { buildPage, started } from './buildPage';

const REGION = 'odesa-demo';
/** Takes a moment to fetch and to check. */
const LARGE = 20_000_000;
/** A test that starts the browser four times takes long. */

const folder = temporaryFolder();
/**
 * Handed to each launch, so that what one browser has stored is there for the next, also after a
 * kill.
 */
const profile = temporaryFolder();
/**
 * A copy of build/maps, because publish writes into it while the tests run.
 */
const maps = join(folder, 'maps');
let server: Awaited<ReturnType<typeof serve>>;
let browser: AppBrowser;

beforeAll(async () => {
  mkdirSync(join(folder, 'page'));
  await buildPage('offlineMaps', join(folder, 'page'));
  cpSync('build/maps', maps, { recursive: true });
  server = await serve({ '/': join(folder, 'page'), '/maps/': maps });
});
afterAll(async () => {
  await browser.close();
  await server.close();
  for (const used of [folder, profile]) rmSync(used, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Adds a release in a folder named by its day. The folder must not exist yet: mkdirSync throws
 * when a day is published twice.
 */
function publish({ catalog, files }: Release): void {
  const release = join(maps, catalog.osm_date);
  mkdirSync(release);
  for (const [asset, bytes] of Object.entries(files)) writeFileSync(join(release, asset), bytes);
  writeFileSync(join(release, 'index.json'), JSON.stringify(catalog));
  // Comes last, so that latest.json names a release only when its files and its index are in
  // place.
  writeFileSync(join(maps, 'latest.json'), JSON.stringify({ osm_date: catalog.osm_date }));
}

/**
 * Replaces the shared browser, so the one before must be closed or killed first: afterAll closes
 * only the latest.
 */
async function openMaps(): Promise<Page> {
  browser = await launch({ profile });
  return started(await browser.open(server.url));
}

/** The region that the driver can use right now, by the day of its map data. */
const usable = (page: Page) =>
  page.evaluate(async () => {
    const { files, getMapPacks, readActiveStyle, activeGraphFile, activeSearchFile } = offlineMaps;
    const { installed } = getMapPacks();
    const { active, regions } = installed;
    // Expects an active region. Without one there is no record, and the next line throws.
    const record = regions[active!];
    const tiles = await files.info(`${files.documentsUri}/maps/${record.tiles}`);
    const isWhole =
      tiles.md5 === record.md5 &&
      readActiveStyle(installed) !== null &&
      activeGraphFile(installed) !== null &&
      activeSearchFile(installed) !== null;
    return isWhole ? record.osm_date : null;
  });

it('brings the demo region into the browser, which needs no server from then on', async () => {
  const page = await openMaps();
  await page.evaluate(async region => {
    await offlineMaps.loadCatalog();
    await offlineMaps.downloadRegion(region);
  }, REGION);
  // The server still runs, but the page can't reach it: the reload must get the page itself from
  // the browser, too.
  await browser.context.setOffline(true);
  await page.reload();
  await started(page);
  expect(await usable(page)).toBe('2016-06-30');
  const roads = await page.evaluate(() => offlineMaps.activeRoadGraph.current()?.graph.info.edges);
  expect(roads).toBeGreaterThan(100);
  await browser.close();
});

it('gives up a server that falls silent, so that the next check can run', async () => {
  const page = await openMaps();
  // Before loadCatalog, so that the time limit it sets runs on the clock that the test moves.
  await page.clock.install();
  // The handler is the promise's own resolve. It takes the request and never answers it, which
  // makes the server look silent.
  const asked = new Promise(resolve => page.route('**/maps/*/index.json', resolve));
  const load = page.evaluate(async () => [
    await offlineMaps.loadCatalog(),
    offlineMaps.getMapPacks().catalogError,
  ]);
  // Moving the clock before the request is out could use up the time before the wait has begun.
  await asked;
  await page.clock.runFor(61_000);
  expect(await load).toEqual([null, expect.stringContaining('nothing moved for 60 s')]);
  // Lets requests through to the server again for the second check.
  await page.unrouteAll();
  expect(await page.evaluate(async () => (await offlineMaps.loadCatalog())?.format)).toBe(2);
  await browser.close();
});

it('keeps a whole region when the browser is killed during an update', async () => {
  const files = { tiles: LARGE, graph: 'new roads', search: 'new streets' };
  publish(await makeRelease(contents('2026-02-02', { [REGION]: files })));
  let page = await openMaps();
  // With 20,000,000 bytes of tiles the kills come from 6,000,000 bytes on, from 16,000,000 on, and
  // once verifying has begun.
  const moments = [
    { phase: 'downloading', bytes: 0.3 * LARGE },
    { phase: 'downloading', bytes: 0.8 * LARGE },
    { phase: 'verifying', bytes: 0 },
  ];
  for (const moment of moments) {
    await page.evaluate(
      async ({ region, phase, bytes }) => {
        const { loadCatalog, downloadRegion, resumeDownload, getMapPacks, subscribeMapPacks } = offlineMaps;
        await loadCatalog();
        // Subscribes before the download starts, so that no change is missed. It also resolves
        // when there is no download any more; a fast one that is already over would otherwise hang
        // the test.
        const reached = new Promise<void>(resolve => {
          subscribeMapPacks(() => {
            const { download } = getMapPacks();
            if (!download || (download.phase === phase && download.bytes >= bytes)) resolve();
          });
        });
        // Not awaited, since the kill has to come in the middle. The first round starts the
        // update; a later one resumes it if the page still knows of it.
        void (getMapPacks().download ? resumeDownload() : downloadRegion(region));
        await reached;
      },
      { region: REGION, ...moment },
    );
    await browser.kill();
    page = await openMaps();
    // Both days are right, as the update may or may not be through. A mix of old and new files
    // would give null.
    expect(await usable(page), JSON.stringify(moment)).toBeOneOf(['2016-06-30', '2026-02-02']);
  }
  await page.evaluate(async () => {
    await offlineMaps.loadCatalog();
    await offlineMaps.resumeDownload();
  });
  // It may have gone on by itself before: then that call has nothing to wait for.
  const end = () =>
    page.evaluate(region => {
      const { getMapPacks, installedRelease, releaseFingerprint } = offlineMaps;
      const { installed, catalog, downloadError } = getMapPacks();
      return [downloadError, installedRelease(installed, region) === releaseFingerprint(catalog!, region)];
    }, REGION);
  // Matching fingerprints mean that the installed release is the one in the catalog.
  await expect.poll(end).toEqual([null, true]);
  expect(await usable(page)).toBe('2026-02-02');
});
