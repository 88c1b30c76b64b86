// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { formatArrival } from '../../i18n/measures';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';
import { type AppRuntime, provideRuntime } from '../../services/runtime/appRuntime';
import { fakeSource } from '../../services/testing/fakeSource';
import { useShownRoute } from './useShownRoute';

afterEach(() => void vi.useRealTimers());

it('draws a later arrival each minute while the car stands and hears nothing', () => {
  // Ten minutes of way, 600 seconds, from 9:05 make the first arrival 9:15.
  vi.useFakeTimers({ now: new Date(2024, 5, 1, 9, 5) });
  const routes = fakeSource({ status: 'active' } as RouteSnapshot);
  provideRuntime(() => ({ routes }) as unknown as AppRuntime);
  const drawn: string[] = [];
  renderHook(() => {
    useShownRoute((_, nowMs) => formatArrival(600, nowMs));
    // Runs with each render, so the list also shows how often the hook drew.
    drawn.push(formatArrival(600, Date.now()));
  });
  // A minute holds four ticks of the 15-second clock, and only the last changes the text. Three
  // minutes thus add three entries to the first.
  for (let minute = 0; minute < 3; minute++) act(() => vi.advanceTimersByTime(60_000));
  expect(drawn).toEqual(['9:15', '9:16', '9:17', '9:18']);
});
