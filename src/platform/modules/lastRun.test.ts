import { expect, test, vi } from 'vitest';
import { fake as disk } from '../files.memory';
import { readLastRun, writeLastRun } from './lastRun';
import type { PreviousRun } from './sensorCaptureTypes';

test('a full disk is told once, and the next time it is full', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const runs = (wallMs: number) => writeLastRun({ wallMs } as PreviousRun);
  const warnings: number[] = [];
  for (const [wallMs, freeBytes] of [0, 0, 1e6, 0, 0].entries()) {
    disk.setFreeBytes(freeBytes);
    runs(wallMs);
    warnings.push(warn.mock.calls.length);
  }
  expect(warnings).toEqual([1, 1, 1, 2, 2]);
  expect(readLastRun()).toEqual({ wallMs: 2 });
  warn.mockRestore();
});
