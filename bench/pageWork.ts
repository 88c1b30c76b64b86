import type { CDPSession, Page } from 'playwright-core';

/** Megabytes that the page's scripts hold after a collection. */
export async function heapMb(session: CDPSession): Promise<string> {
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  return (usedSize / 1e6).toFixed(1);
}

export interface TraceEvent {
  name: string;
  /** "b" begins something that another event ends. */
  ph: string;
  pid: number;
  tid: number;
  /** Microseconds on the clock. */
  ts: number;
  /** Microseconds of the thread's own work, which a busy machine doesn't stretch. */
  tts?: number;
  tdur?: number;
}

/** What runs the app's code or cleans up after it. They contain one another. */
const SCRIPT = new Set([
  'FireAnimationFrame',
  'TimerFire',
  'EventDispatch',
  'HandlePostMessage',
  'FunctionCall',
  'RunMicrotasks',
  'MajorGC',
  'MinorGC',
]);

/** The work of the page's main thread for this long, in order: its scripts, and the beginnings of its frames. */
export async function traceScripts(
  page: Page,
  ms: number,
): Promise<{ scripts: TraceEvent[]; frames: TraceEvent[] }> {
  const tracer = page.context().browser()!;
  await tracer.startTracing(page, { categories: ['devtools.timeline'] });
  await page.waitForTimeout(ms);
  const events: TraceEvent[] = JSON.parse(String(await tracer.stopTracing())).traceEvents;
  events.sort((a, b) => a.ts - b.ts);
  const frames = events.filter(({ name, ph }) => name === 'AnimationFrame' && ph === 'b');
  const { pid, tid } = frames[0];
  const scripts = events.filter(event => event.pid === pid && event.tid === tid && SCRIPT.has(event.name));
  return { scripts, frames };
}

type Trace = Awaited<ReturnType<typeof traceScripts>>;

/** Milliseconds, in ascending order. What happens between two frames counts to the first of them. */
export function scriptPerFrame({ scripts, frames: begins }: Trace): number[] {
  const frames = new Float64Array(begins.length);
  let frame = 0;
  for (const { ts, ms } of ownWork(scripts)) {
    while (begins[frame + 1]?.ts <= ts) frame++;
    frames[frame] += ms;
  }
  return [...frames.subarray(1, -1)].sort((a, b) => a - b);
}

/** Also of what runs while nothing is drawn. */
export function scriptMs({ scripts }: Trace): number {
  return ownWork(scripts).reduce((sum, { ms }) => sum + ms, 0);
}

/** What each script adds to those that contain it. */
function ownWork(scripts: TraceEvent[]): { ts: number; ms: number }[] {
  let countedUs = 0;
  return scripts.map(({ ts, tts = 0, tdur = 0 }) => {
    const ms = Math.max(0, tts + tdur - Math.max(tts, countedUs)) / 1000;
    countedUs = Math.max(countedUs, tts + tdur);
    return { ts, ms };
  });
}
