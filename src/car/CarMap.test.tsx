// @vitest-environment happy-dom
import { act, cleanup, render } from '@testing-library/react';
import { useImperativeHandle } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { requestRecentre } from '../components/map/camera/useCameraMode';
import type { MapControlHandle, MapSurfaceProps } from '../components/map/MapSurface';
import type { CarMapGesture } from '../platform/modules/carScreen';
import { fake as modules } from '../platform/modules/carScreen.memory';
import type { ShownPosition } from '../services/position/shownPosition';
import { type AppRuntime, provideRuntime } from '../services/runtime/appRuntime';
import { fakeSource } from '../services/testing/fakeSource';
import { CarMapRoot } from './CarMap';
import { ensureCarPlaySession } from './runCarScreen';
import { FakeCar } from './testing/carScreenRig';

/** The map as it was last drawn, and what it was told to do. */
let map: MapSurfaceProps;
/**
 * Each entry is the name of a call on the map's handle, then its arguments, so one list shows both
 * what was called and in which order.
 */
let moves: unknown[][] = [];

vi.mock(import('./runCarScreen'), () => ({ ensureCarPlaySession: vi.fn() }));
// Stands in for the real map. Each render stores its props in `map`, so assertions read the last
// camera drawn, and the handle put into `control` writes to `moves` instead of moving anything.
vi.mock(import('../components/map/MapSurface'), () => ({
  MapSurface(props) {
    map = props;
    const call =
      (name: string) =>
      (...args: unknown[]) =>
        void moves.push([name, ...args]);
    const handle: MapControlHandle = {
      pan: call('pan'),
      fling: call('fling'),
      zoom: call('zoom'),
      tap: call('tap'),
    };
    useImperativeHandle(props.control, () => handle);
    return <div />;
  },
}));

const HERE = { lat: 46.48, lon: 30.72, accuracyM: 5, timestamp: 0, source: 'dr', trust: 'TRUSTED' };
/**
 * One source serves all the tests in the file and keeps its last value between them; `beforeEach`
 * does not reset it.
 */
const position = fakeSource({ ...HERE, speedMps: 0 } as ShownPosition);
let notes: string[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  moves = [];
  notes = [];
  const recorder = { note: (text: string) => notes.push(text) };
  provideRuntime(() => ({ position, recorder }) as unknown as AppRuntime);
});
// Unmounting comes first, so the timer of the draw watch is cleared while the fake clock that made
// it is still in place.
afterEach(() => {
  cleanup();
  modules.set({ androidAuto: null, carPlay: null });
  vi.useRealTimers();
});

/**
 * Spreads the last snapshot, so only the speed changes and the place stays as it was. `act` lets
 * React render before the next assertion.
 */
const drive = (speedMps: number) => act(() => position.set({ ...position.getSnapshot(), speedMps }));
const pass = (ms: number) => act(() => vi.advanceTimersByTime(ms));

it('follows the driver’s fingers, and then the car again', () => {
  const car = new FakeCar();
  modules.set({ androidAuto: car.screen });
  render(<CarMapRoot zoom={0.5} insets={{ top: 12.6 }} />);
  const touch = (kind: CarMapGesture['kind'], more: Omit<CarMapGesture, 'kind'> = {}) => {
    act(() => car.gesture({ kind, ...more }));
    return [map.camera.mode, map.camera.zoomShift, car.shown.Recentre];
  };
  // The top inset of 12.6 is rounded to 13, and the sides the car does not name become 0.
  expect(map).toMatchObject({
    camera: { insets: { top: 13, right: 0, bottom: 0, left: 0 } },
    scheme: 'light',
  });

  // A map that follows is only brought nearer.
  expect(touch('scale', { factor: 2, x: 10, y: 10 })).toEqual(['follow-heading', 1.5, true]);
  // The shift was 0.5 from the props plus 1 for the doubling. Five more levels would give 6.5, but
  // the driver's own share stops at 2, hence 2.5.
  expect(touch('zoom', { by: 5 })).toEqual(['follow-heading', 2.5, true]);
  expect(touch('recentre')).toEqual(['follow-heading', 0.5, false]);
  // While the camera follows, a pinch changes only `zoomShift`; the map's handle is not called.
  expect(moves).toEqual([]);

  // A scroll sets the camera free and drops the driver's shift, leaving the 0.5 from the props.
  // From here on gestures go to the handle.
  expect(touch('scroll', { dx: 10, dy: -5 })).toEqual(['free', 0.5, true]);
  touch('fling', { vx: 100, vy: 0 });
  touch('scale', { factor: 2, x: 10, y: 20 });
  touch('scale', { factor: 2, x: -1, y: -1 });
  touch('zoom', { by: -1 });
  touch('click', { x: 30, y: 40 });
  // A pinch at (-1, -1) has no centre and passes null. A step of -1 level becomes the factor 0.5,
  // that is 2 to the power of -1, and only steps carry true at the end.
  expect(moves).toEqual([
    ['pan', 10, -5],
    ['fling', 100, 0],
    ['zoom', 2, [10, 20], false],
    ['zoom', 2, null, false],
    ['zoom', 0.5, null, true],
    ['tap', 30, 40],
  ]);

  // The car stands still, so even 30 s do not bring the camera back.
  pass(30_000);
  expect(map.camera.mode).toBe('free');
  touch('scroll', { dx: 1, dy: 1 });
  drive(10);
  // After the last touch the moving car leaves the map free for 9.5 s, but no longer so at 11 s.
  pass(9500);
  expect(map.camera.mode).toBe('free');
  pass(1500);
  expect([map.camera.mode, car.shown.Recentre]).toEqual(['follow-heading', false]);
  touch('scroll', { dx: 1, dy: 1 });
  act(requestRecentre);
  expect(map.camera.mode).toBe('follow-heading');
  // Puts the shared source back to standing; the last test expects it to begin with a speed of 0.
  drive(0);
});

it('notes a map that takes too long, and when it is there after all', () => {
  render(<CarMapRoot />);
  pass(10_000);
  pass(2000);
  act(() => map.onReady!());
  act(() => map.onReady!());
  // The first note comes from the timer at 10 s, the second from `onReady` at 10 + 2 s. The second
  // call of `onReady` adds nothing.
  expect(notes).toEqual([
    'car map: not drawn 10 s after it was made',
    'car map: drawn 12000 ms after it was made',
  ]);
});

it('shows the speed and starts a session in a car that leaves both to the app', () => {
  modules.set({ carPlay: new FakeCar().screen });
  const { container } = render(<CarMapRoot dark speedRight={80.4} />);
  expect(ensureCarPlaySession).toHaveBeenCalledTimes(1);
  expect(container.textContent).toBe('0');
  act(() => position.set({ ...position.getSnapshot(), speedMps: 20, speedLimit: { kph: 50, tagged: true } }));
  // The limit and the speed are read as one text: 50, then 20 m/s × 3.6 = 72.
  expect(container.textContent).toBe('5072');
  // With no inset at the top the pill goes to the right: 80.4 is rounded to 80, and the margin of
  // 8 is added.
  expect((container.querySelector('[style*="right"]') as HTMLElement).style.right).toBe('88px');
});
