import type { Page } from 'playwright-core';
import { PHONE } from '../e2e/browser';
import { onPage } from './onPage';
import { traceScripts } from './pageWork';
import { table } from './table';

const TRIPS = 200;
const WATCHED_MS = 10_000;
const LONG_MS = 50;

/** The list of many trips: how soon it is there, how it scrolls, and what a recording costs while it is open. */
export default function trips(): Promise<void> {
  const recorder = { path: '/more/recorder', twins: ['device', 'modules/positionShare'] };
  return onPage('settings', recorder, async page => {
    await page.evaluate(count => {
      const { recorder } = settingsPage.getRuntime();
      for (let i = 0; i < count; i++) {
        recorder.manualStart();
        recorder.manualStop();
      }
    }, TRIPS);

    const work = async (name: string, during?: () => Promise<void>) => {
      const [{ scripts, frames }] = await Promise.all([traceScripts(page, WATCHED_MS), during?.()]);
      const lengths = scripts.map(({ tdur = 0 }) => tdur / 1000);
      return {
        '': name,
        'frames a second': ((1000 * frames.length) / WATCHED_MS).toFixed(0),
        'longest script, ms': Math.max(...lengths).toFixed(0),
        [`over ${LONG_MS} ms`]: lengths.filter(ms => ms > LONG_MS).length,
      };
    };
    const record = (goes: boolean) =>
      page.evaluate(goes => {
        const { recorder } = settingsPage.getRuntime();
        if (goes) recorder.manualStart();
        else recorder.manualStop();
      }, goes);
    const rows = [
      await work('a trip begins', () => record(true)),
      await work('a trip ends', () => record(false)),
    ];
    await record(true);
    let opened = 0;
    rows.push(
      await work('opening', async () => {
        opened = await openList(page);
      }),
    );
    table(`The list of ${TRIPS} trips, there after ${opened.toFixed(0)} ms, during a recording`, [
      ...rows,
      await work('at rest'),
      await work('scrolling', () => scroll(page)),
    ]);
  });
}

/** Milliseconds from the tap to the picture. */
function openList(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame);
    const button = [...document.querySelectorAll<HTMLElement>('[role="button"]')];
    const start = performance.now();
    button.find(({ textContent }) => textContent === 'Trips')!.click();
    while (!document.body.textContent!.includes('Share all')) await frame();
    await frame();
    return performance.now() - start;
  });
}

async function scroll(page: Page): Promise<void> {
  await page.mouse.move(PHONE.width / 2, PHONE.height / 2);
  for (const end = Date.now() + WATCHED_MS; Date.now() < end; ) {
    await page.mouse.wheel(0, 60);
    await page.waitForTimeout(16);
  }
}
