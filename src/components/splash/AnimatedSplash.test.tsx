// @vitest-environment happy-dom
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as display from '../../platform/display';
import { fake } from '../../platform/display.memory';
import { AnimatedSplash } from './AnimatedSplash';

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  cleanup();
  fake.reset();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

test.each([
  ['with all its motion', false, 2012],
  ['for those who want less motion', true, 1300],
])('the launch screen goes when the picture is late, and the splash ends %s', async (_, reduced, doneMs) => {
  vi.spyOn(display, 'isReduceMotion').mockResolvedValue(reduced);
  const hidden = vi.fn();
  const done = vi.fn();
  render(<AnimatedSplash onNativeHidden={hidden} onDone={done} />);
  await pass(799);
  expect(hidden).not.toHaveBeenCalled();
  await pass(1);
  expect(hidden).toHaveBeenCalledOnce();
  await pass(doneMs - 1);
  expect(done).not.toHaveBeenCalled();
  await pass(1);
  expect(done).toHaveBeenCalledOnce();
});
