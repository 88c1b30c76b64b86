import { rmSync } from 'node:fs';
import type { CDPSession } from 'playwright-core';
import { launch, PHONE, temporaryFolder } from '../e2e/browser';
import { buildPage, started } from '../e2e/buildPage';
import { serve } from '../scripts/serve.mjs';
import { table } from './table';

const MINUTE_MS = 60_000;
/** 50 km/h. */
const SPEED_MPS = 13.9;

/** A minute in a real browser, following a car on its route: what the app's own code takes of each frame. */
export default async function mapDrive(): Promise<void> {
  const folder = temporaryFolder();
  await buildPage('mapSurface', folder);
  const server = await serve({ '/': folder, '/maps/': 'build/maps' });
  const browser = await launch();
  try {
    const page = await started(await browser.open(server.url, { size: PHONE }));
    await page.waitForFunction(() => surfacePage.isReady);
    await page.evaluate(speedMps => {
      surfacePage.car.place(3, 4000);
      surfacePage.car.startRoute(5);
      surfacePage.car.drive(speedMps);
    }, SPEED_MPS);
    // The camera is on its way to the car.
    await page.waitForTimeout(5000);

    const session = await page.context().newCDPSession(page);
    const before = await heapMb(session);
    const tracer = page.context().browser()!;
    await tracer.startTracing(page, { categories: ['devtools.timeline'] });
    await page.waitForTimeout(MINUTE_MS);
    const frames = scriptPerFrame(JSON.parse(String(await tracer.stopTracing())).traceEvents);
    const ms = (share: number) => frames[Math.floor(share * (frames.length - 1))].toFixed(1);
    table('Following a car for a minute (script time per frame, ms)', [
      {
        frames: frames.length,
        median: ms(0.5),
        '95 %': ms(0.95),
        '99 %': ms(0.99),
        'heap before, MB': before,
        after: await heapMb(session),
      },
    ]);
  } finally {
    await browser.close();
    await server.close();
    rmSync(folder, { recursive: true });
  }
}

async function heapMb(session: CDPSession): Promise<string> {
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  return (usedSize / 1e6).toFixed(1);
}

interface TraceEvent {
  name: string;
  /** "b" begins something that another event ends. */
  ph: string;
  pid: number;
  tid: number;
  /** Microseconds of the day, … */
  ts: number;
  /** … and of the thread's own work, which a busy machine doesn't stretch. */
  tts?: number;
  tdur?: number;
}

/** What runs the app's code or cleans up after it. They contain one another. */
const SCRIPT = new Set([
  ...['FireAnimationFrame', 'TimerFire', 'EventDispatch', 'HandlePostMessage', 'FunctionCall'],
  ...['RunMicrotasks', 'MajorGC', 'MinorGC'],
]);

/** In ascending order. What happens between two frames counts to the first of them. */
function scriptPerFrame(events: TraceEvent[]): number[] {
  const inOrder = (a: TraceEvent, b: TraceEvent) => a.ts - b.ts;
  const begins = events.filter(({ name, ph }) => name === 'AnimationFrame' && ph === 'b').sort(inOrder);
  const { pid, tid } = begins[0];
  const frames = new Float64Array(begins.length);
  let frame = 0;
  let countedUs = 0;
  for (const { name, ts, tts = 0, tdur = 0, ...event } of events.toSorted(inOrder)) {
    if (event.pid !== pid || event.tid !== tid || !SCRIPT.has(name)) continue;
    while (begins[frame + 1]?.ts <= ts) frame++;
    frames[frame] += Math.max(0, tts + tdur - Math.max(tts, countedUs)) / 1000;
    countedUs = Math.max(countedUs, tts + tdur);
  }
  return [...frames.subarray(1, -1)].sort((a, b) => a - b);
}
