// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { RouteSnapshot } from '../../../services/routing/routeSnapshot';
import { fakeSource } from '../../../services/testing/fakeSource';
import { onRecentreRequest, useCameraMode } from './useCameraMode';

// Unmounting comes first, so that the hook clears its pending tick while the fake timers are still
// in place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Without alternatives a route must be at least 1000 m long to be shown whole.
 */
const ROUTE = { destination: { lat: 46, lon: 30 }, plan: { lengthM: 5000 } } as RouteSnapshot;

it('shows a new route whole, follows the car off, and comes back from a look around', () => {
  vi.useFakeTimers();
  const notes: string[] = [];
  const routes = fakeSource<RouteSnapshot | null>(null);
  const standing = {
    recording: true,
    onTrip: true,
    isMoving: false,
    routes,
    log: (text: string) => notes.push(text),
  };
  const { result, rerender } = renderHook(useCameraMode, { initialProps: standing });
  const after = (ms: number) => {
    act(() => vi.advanceTimersByTime(ms));
    return result.current.cameraMode;
  };
  act(() => routes.set(ROUTE));
  expect([result.current.cameraMode, result.current.overview]).toEqual(['free', 1]);

  rerender({ ...standing, isMoving: true });
  // The first driving tick comes 2000 ms after setting off. It ends the overview at once, because
  // the app and not the driver freed the map.
  expect([after(1900), after(100)]).toEqual(['free', 'follow-heading']);
  act(() => result.current.onGesture());
  // Ticks come every second. The last one within 9.9 s of the touch is too early, and the next 1.1
  // s bring one that is late enough.
  expect([after(9900), after(1100)]).toEqual(['free', 'follow-heading']);
  // Only changes the camera made by itself are noted; the overview and the gesture leave no line.
  expect(notes).toEqual([
    "camera follow-heading by itself: driving, after the app's view",
    'camera follow-heading by itself: driving, the map left alone',
  ]);

  const recentred = vi.fn();
  const forget = onRecentreRequest(recentred);
  act(() => result.current.toggleCameraMode());
  // The emitter belongs to the module, so a listener left on it would outlive this test.
  forget();
  // The press during a trip made "follow" the driver's pick, so five seconds of driving ticks
  // don't turn the map back.
  expect([result.current.cameraMode, after(5000)]).toEqual(['follow', 'follow']);
  expect(recentred).toHaveBeenCalledOnce();
});

it('follows a led car that nobody records, through a red light, until its route ends', () => {
  vi.useFakeTimers();
  const routes = fakeSource<RouteSnapshot | null>(null);
  const parked = { recording: false, onTrip: false, isMoving: false, routes, log() {} };
  const { result, rerender } = renderHook(useCameraMode, { initialProps: parked });
  const after = (ms: number) => {
    act(() => vi.advanceTimersByTime(ms));
    return result.current.cameraMode;
  };
  act(() => routes.set(ROUTE));
  // A route together with movement makes the car led, which stands in for recording and starts the
  // ticks.
  rerender({ ...parked, isMoving: true });
  expect(after(2000)).toBe('follow-heading');
  act(() => result.current.onGesture());
  expect([after(9900), after(1100)]).toEqual(['free', 'follow-heading']);
  // Standing still stops the ticks but not the led state, so no end of the trip is sent.
  rerender(parked);
  expect(after(60_000)).toBe('follow-heading');
  // Without a route the car is no longer led; that ends the trip, and a heading view nobody picked
  // falls back to north up.
  act(() => routes.set(null));
  expect(after(0)).toBe('follow');
});
