import type { JobKey, RouteState } from './routeState';
import { runSlice } from './searchSlices';

export interface Job {
  /** Does a little of the work; true when nothing is left. */
  step(states: number): boolean;
  /** The roads could not be read: whoever waits gets what there is. */
  onBroken(): void;
}

/** Runs a job in slices. It replaces an older one of the same name. */
export function runJob(s: RouteState, key: JobKey, { step, onBroken }: Job): void {
  cancelJob(s, key);
  const isCurrent = () => !s.ended && s.jobs.get(key) === job;
  const tick = () => {
    if (!isCurrent()) return;
    let isOver = true;
    try {
      isOver = runSlice(s, step, isOver => !isOver && isCurrent());
    } catch (error) {
      console.warn(`route job ${key}: ${(error as Error).message}`);
      onBroken();
    }
    if (!isCurrent()) return;
    if (isOver) s.jobs.delete(key);
    else job.cancel = s.deps.defer(tick, 0);
  };
  const job = { cancel: s.deps.defer(tick, 0) };
  s.jobs.set(key, job);
}

export function cancelJob(s: RouteState, key: JobKey): void {
  s.jobs.get(key)?.cancel();
  s.jobs.delete(key);
}

export function cancelAllJobs(s: RouteState): void {
  for (const key of [...s.jobs.keys()]) cancelJob(s, key);
}
