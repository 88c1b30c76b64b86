import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import type { Map as MapLibreMap } from 'maplibre-gl';
import type { Page } from 'playwright-core';
import { temporaryFolder } from '../e2e/browser';
import { buildPage } from '../e2e/buildPage';
import { installPhone } from '../e2e/emulatedPhone';
import { paintNothing } from '../e2e/unpainted';
import { driveOff } from './driveOff';
import { onBuiltPage } from './onPage';
import { emulationMs, longTasks, scriptMs, scriptPerFrame, traceScripts } from './pageWork';
import { table } from './table';

const SECONDS = Number(process.env.SECONDS ?? 30);
const ROUNDS = Number(process.env.ROUNDS ?? 1);
/**
 * Its processor takes so many times as long as this machine's, and all times are told in its milliseconds. The browser could
 * slow the page itself, but does it in bursts of ten milliseconds and more, which make a long script of any short one.
 */
const SLOWER = 4;
const LONG_MS = 50;
const SETTLING_MS = 10_000;
const MEASURED = [
  { kph: 45, pictures: true },
  { kph: 45, pictures: false },
  { kph: 0, pictures: true },
];
const FRAME_US = 1e6 / 60;

/**
 * What a drive with a route asks of a slow phone, and what a red light does: with all that the map's library does for its
 * pictures, and without it, which is the app's own work. The graphics card's part is left out either way: a machine without
 * one would measure little else. `BEFORE=../other ROUNDS=3 npm run bench slowPhone` measures another checkout in turns with
 * this one.
 */
export default async function slowPhone(): Promise<void> {
  const { BEFORE } = process.env;
  const pages = [{ name: 'now', folder: temporaryFolder() }];
  await buildPage('home', pages[0].folder);
  if (BEFORE) {
    pages.unshift({ name: 'before', folder: temporaryFolder() });
    buildElsewhere(BEFORE, pages[0].folder);
  }
  try {
    const rows: Row[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      for (const { name, folder } of pages) rows.push(...(await measure(name, folder)));
    }
    table(`A drive with a route: script of the page, in ms of a processor ${SLOWER} × slower`, rows);
  } finally {
    for (const { folder } of pages) rmSync(folder, { recursive: true });
  }
}

type Row = Record<string, string | number>;

function buildElsewhere(checkout: string, folder: string): void {
  const build = `require('./e2e/buildPage').buildPage('home', ${JSON.stringify(folder)})`;
  execFileSync('npx', ['tsx', '--eval', build], { cwd: checkout, stdio: 'inherit' });
}

async function measure(name: string, folder: string): Promise<Row[]> {
  const rows: Row[] = [];
  await onBuiltPage(folder, { scripts: [installPhone, paintNothing] }, async page => {
    await driveOff(page);
    await page.evaluate(() => {
      const { map } = document.querySelector('.maplibregl-map') as Element & { map: MapLibreMap };
      map.on('render', () => console.timeStamp());
    });
    for (const { kph, pictures } of MEASURED) {
      await page.evaluate(kph => {
        car.speedKph = kph;
      }, kph);
      await page.evaluate(drawPictures, pictures);
      await page.waitForTimeout(SETTLING_MS);
      rows.push({
        page: name,
        'km/h': kph,
        'the map’s pictures': pictures ? 'drawn' : 'left out',
        ...(await work(page)),
      });
    }
  });
  return rows;
}

async function work(page: Page): Promise<Row> {
  const heardBeforeMs = await page.evaluate(() => phone.heardMs);
  const trace = await traceScripts(page, 1000 * SECONDS);
  // The emulated phone works more than a standing app; what the app makes of its news is the app's.
  const heardMs = (await page.evaluate(() => phone.heardMs)) - heardBeforeMs;
  const ownMs = scriptMs(trace) - emulationMs(trace) + heardMs;
  const fromUs = trace.scripts[0].ts;
  // By the clock: the page leaves out frames in which nothing changes.
  const frames = Array.from({ length: 60 * SECONDS }, (_, i) => ({ ts: fromUs + i * FRAME_US }));
  const perFrame = scriptPerFrame({ scripts: trace.scripts, frames });
  const { own, memory } = longTasks(trace, LONG_MS / SLOWER);
  const ms = (share: number) => (SLOWER * perFrame[Math.floor(share * (perFrame.length - 1))]).toFixed(1);
  return {
    'pictures a second': (trace.stamps.length / SECONDS).toFixed(0),
    'script a second': ((SLOWER * ownMs) / SECONDS).toFixed(0),
    'a frame, median': ms(0.5),
    '95 %': ms(0.95),
    [`over ${LONG_MS} ms`]: own,
    'by the browser’s memory': memory,
  };
}

/** In the page. The map's library does all its work for a picture in one method. */
function drawPictures(draws: boolean): void {
  const { map } = document.querySelector('.maplibregl-map') as Element & { map: { _render?(): void } };
  if (draws) delete map._render;
  else map._render = () => {};
}
