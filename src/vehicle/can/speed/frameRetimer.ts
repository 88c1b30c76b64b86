/** A longer silence of an id starts a new run. */
const MAX_GAP_US = 500_000;
const TIMES_KEPT = 200;
const TIMES_TO_FIT = 20;
/** A frame is never placed further than this before it was received. */
const MAX_SHIFT_US = 300_000;

interface IdTimes {
  /** The time given to the id's last frame. */
  lastUs: number;
  /** Receive times, cut where frames may be missing. Only the last run can be empty. */
  runs: number[][];
  count: number;
  periodUs: number | null;
}

/**
 * Gives CAN frames the time at which they were on the bus. Adapters deliver frames in bursts, so receive times lag
 * unevenly; but most messages are sent at a fixed period, which their receive times tell on average.
 */
export class FrameRetimer {
  private readonly ids = new Map<number, IdTimes>();

  /** To be called for every frame in the order received. */
  retime(id: number, rxUs: number): number {
    let times = this.ids.get(id);
    if (!times) {
      times = { lastUs: rxUs, runs: [[]], count: 0, periodUs: null };
      this.ids.set(id, times);
    }
    const startsRun = addTime(times, rxUs);
    if (startsRun) {
      times.lastUs = rxUs;
    } else {
      times.periodUs = fitPeriod(times.runs) ?? times.periodUs;
      const expectedUs = times.periodUs === null ? rxUs : times.lastUs + times.periodUs;
      times.lastUs = Math.min(rxUs, Math.max(rxUs - MAX_SHIFT_US, expectedUs));
    }
    return times.lastUs;
  }

  /** The bus was not listened to for a moment: frames are missing from here on. */
  break(): void {
    for (const { runs } of this.ids.values()) if (runs.at(-1)!.length > 0) runs.push([]);
  }
}

/** True when the time is the first of a run. */
function addTime(times: IdTimes, rxUs: number): boolean {
  const { runs } = times;
  const previousUs = runs.at(-1)!.at(-1);
  if (previousUs !== undefined && rxUs - previousUs > MAX_GAP_US) runs.push([]);
  const run = runs.at(-1)!;
  run.push(rxUs);
  if (++times.count > TIMES_KEPT) {
    times.count--;
    runs[0].shift();
    if (runs[0].length === 0) runs.shift();
  }
  return run.length === 1;
}

/**
 * The slope of receive time over frame number by least squares, one for all runs, each run with an offset of its own:
 * so neither the gaps between runs nor the delays within them bias the period.
 */
function fitPeriod(runs: number[][]): number | null {
  let count = 0;
  let sumIndexTime = 0;
  let sumIndexSquared = 0;
  for (const run of runs) {
    const n = run.length;
    if (n < 2) continue;
    count += n;
    const middle = (n - 1) / 2;
    // Centring the index alone centres the product; times relative to the first keep the digits.
    for (let i = 0; i < n; i++) sumIndexTime += (i - middle) * (run[i] - run[0]);
    sumIndexSquared += (n * (n * n - 1)) / 12;
  }
  return count >= TIMES_TO_FIT ? sumIndexTime / sumIndexSquared : null;
}

/** The frames of a whole drive with their times replaced; `windows`: when the bus was listened to. */
export function retimeFrames<F extends { id: number; tUs: number }>(
  frames: F[],
  windows: { endUs: number }[] = [],
): F[] {
  const retimer = new FrameRetimer();
  let passed = 0;
  return frames.map(frame => {
    const before = passed;
    while (passed < windows.length && windows[passed].endUs < frame.tUs) passed++;
    if (passed > before) retimer.break();
    return { ...frame, tUs: retimer.retime(frame.id, frame.tUs) };
  });
}
