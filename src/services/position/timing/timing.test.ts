/*
 * Checks the duration histogram and the two summaries built on it, with clocks that the tests move
 * by hand so that every figure in the log lines can be worked out.
 */
import { expect, test } from 'vitest';
import type { LongTask } from '../../../platform/clock';
import { LongTasks } from './longTasks';
import { MapMatchTiming } from './mapMatchTiming';
import { UpdateTiming } from './updateTiming';

test('quantiles are true to 5 %, and never beyond the longest', () => {
  const timing = new UpdateTiming();
  for (let i = 1; i <= 1000; i++) timing.add(i / 10);
  expect(timing.quantile(0.5) / 50).toBeCloseTo(1, 1);
  // The budget is 5 ms and 5.0 itself is not over it, so 5.1 to 100.0 make 950.
  expect(timing.summary()).toMatchObject({ count: 1000, maxMs: 100, overBudget: 950 });
  // Falls into the last bucket, which has no upper edge, so the quantile must come from the
  // maximum.
  timing.add(5000);
  expect(timing.quantile(1)).toBe(5000);
});

test('a drive is summed up in one line, and the next one begins anew', () => {
  let nowMs = 1000;
  const timing = new MapMatchTiming(() => nowMs);
  timing.drain({ updateTimes: Array(1000).fill(2), startTimes: [150] });
  // The start of 150 ms is not among the interval's updates.
  expect(timing.takeInterval()).toEqual({ count: 1000, totalUs: 2e6, maxUs: 2000 });
  nowMs += 100_000;
  // The share includes the start: 2000 + 150 ms of 100,000 ms is 2.15 %.
  expect(timing.endDrive()).toBe(
    'mm timing: 1000 updates, p50 2.00 ms, p99 2.00 ms, max 2.00 ms, 2.15 % of the time, 0 over 5 ms; ' +
      '1 start, slowest 150 ms',
  );
  expect(timing.endDrive()).toBeNull();
});

test('a long task counts for the work that it overlaps most', () => {
  let nowMs = 0;
  let report: (tasks: LongTask[]) => void = () => {};
  const observe = (listener: typeof report) => {
    report = listener;
    return () => {};
  };
  const tasks = new LongTasks({ nowMs: () => nowMs, observe });
  tasks.start();
  const work = (name: string, ms: number) =>
    tasks.label(name, () => {
      nowMs += ms;
    });
  work('publish', 10);
  work('route slice', 70);
  // The spans are 0 to 10 and 10 to 80 ms, so the task overlaps "route slice" by 70 ms and
  // "publish" by 10.
  report([{ startTime: 0, duration: 80 }]);
  nowMs = 60_000;
  // Overlaps no labelled work and counts as "other".
  report([{ startTime: 50_000, duration: 100 }]);
  // The p50 of 82 ms is the upper edge of the bucket that holds 80 ms.
  expect(tasks.endDrive()).toBe(
    'js long tasks: 2 (2.0/min), p50 82 ms, p99 100 ms, max 100 ms, 0.30 % of the time; ' +
      'other 1 (max 100 ms), route slice 1 (max 80 ms)',
  );
  expect(tasks.endDrive()).toBe('js long tasks: none in 0.0 min');
  expect(new LongTasks({ nowMs: () => nowMs }).endDrive()).toBeNull();
});
