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
  /** Of a function's call. */
  args?: { data?: { url?: string; lineNumber?: number } };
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

export interface Trace {
  scripts: TraceEvent[];
  /** The beginnings of the page's frames. */
  frames: TraceEvent[];
  /** The page's calls of `console.timeStamp`. */
  stamps: TraceEvent[];
}

/** The work of the page's main thread for this long, in order. */
export async function traceScripts(page: Page, ms: number): Promise<Trace> {
  const tracer = page.context().browser()!;
  await tracer.startTracing(page, { categories: ['devtools.timeline'] });
  // Tells the page's thread from the browser's others, also where nothing is drawn.
  await page.evaluate(() => console.timeStamp());
  await page.waitForTimeout(ms);
  const events: TraceEvent[] = JSON.parse(String(await tracer.stopTracing())).traceEvents;
  events.sort((a, b) => a.ts - b.ts);
  const { pid, tid } = events.find(isStamp)!;
  const own = events.filter(event => event.pid === pid && event.tid === tid);
  return {
    scripts: own.filter(({ name }) => SCRIPT.has(name)),
    frames: own.filter(({ name, ph }) => name === 'AnimationFrame' && ph === 'b'),
    stamps: own.filter(isStamp).slice(1),
  };
}

const isStamp = ({ name }: TraceEvent) => name === 'TimeStamp';

/** Milliseconds, in ascending order. What happens between two frames counts to the first of them. */
export function scriptPerFrame({
  scripts,
  frames: begins,
}: {
  scripts: TraceEvent[];
  frames: Pick<TraceEvent, 'ts'>[];
}): number[] {
  const frames = new Float64Array(begins.length);
  let frame = 0;
  for (const { ts, ms } of ownWork(scripts)) {
    while (begins[frame + 1]?.ts <= ts) frame++;
    frames[frame] += ms;
  }
  return [...frames.subarray(1, -1)].sort((a, b) => a - b);
}

/** Also of what runs while nothing is drawn. */
export function scriptMs({ scripts }: Pick<Trace, 'scripts'>): number {
  return ownWork(scripts).reduce((sum, { ms }) => sum + ms, 0);
}

/** Of this the timers that no file of the page has set, but an emulated phone beside it. */
export function emulationMs({ scripts }: Pick<Trace, 'scripts'>): number {
  const timers = scripts.filter(({ name }, i) => {
    const { url, lineNumber } = scripts[i + 1]?.args?.data ?? {};
    return name === 'TimerFire' && lineNumber !== undefined && !url;
  });
  return scriptMs({ scripts: timers });
}

/** How many tasks kept the page for longer than this: by the app's own work, or while the browser tidied its memory. */
export function longTasks({ scripts }: Pick<Trace, 'scripts'>, ms: number): { own: number; memory: number } {
  const tasks: { us: number; memoryUs: number }[] = [];
  let endUs = 0;
  for (const { name, tts = 0, tdur = 0 } of scripts) {
    if (tts >= endUs) {
      endUs = tts + tdur;
      tasks.push({ us: tdur, memoryUs: 0 });
    }
    if (name === 'MajorGC' || name === 'MinorGC') tasks.at(-1)!.memoryUs += tdur;
  }
  const long = tasks.filter(({ us }) => us > 1000 * ms);
  const own = long.filter(({ us, memoryUs }) => us - memoryUs > 1000 * ms).length;
  return { own, memory: long.length - own };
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
