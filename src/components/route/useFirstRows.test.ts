// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useFirstRows } from './useFirstRows';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it('draws what is far down only when the driver has stopped typing', () => {
  const found = () => Array.from({ length: 25 }, (_, i) => i);
  const screen = renderHook(({ places }) => useFirstRows(places), { initialProps: { places: found() } });
  const pass = (ms: number) => act(() => vi.advanceTimersByTime(ms));
  for (let letter = 0; letter < 5; letter++) {
    pass(400);
    expect(screen.result.current).toBe(7);
    screen.rerender({ places: found() });
  }
  pass(600);
  expect(screen.result.current).toBe(14);
  for (let step = 0; step < 5; step++) pass(50);
  expect(screen.result.current).toBe(28);
  screen.rerender({ places: found() });
  expect(screen.result.current).toBe(7);
});
