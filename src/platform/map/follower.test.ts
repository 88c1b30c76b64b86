// @vitest-environment happy-dom
import type { JumpToOptions } from 'maplibre-gl';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFollower } from './follower';
import type { SteppedMap } from './steppedMap';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it('goes on with the car when another movement of the camera ended behind another screen', () => {
  const container = document.body.appendChild(document.createElement('div'));
  const show = (width: number) =>
    Object.defineProperties(container, {
      clientWidth: { value: width, configurable: true },
      clientHeight: { value: 2 * width, configurable: true },
    });
  const steps: JumpToOptions[] = [];
  const map = {
    getContainer: () => container,
    getCanvas: () => document.createElement('canvas'),
    getCenter: () => ({ lat: 46, lng: 30 }),
    getZoom: () => 16,
    getPitch: () => 0,
    getVerticalFieldOfView: () => 37,
    getBearing: () => 0,
    getPadding: () => ({}),
    project: () => ({ x: 0, y: 0 }),
    jumpTo: (step: JumpToOptions) => steps.push(step),
    on() {},
    step: (change: () => void) => change(),
    endSteps() {},
  };
  const follower = createFollower(map as unknown as SteppedMap, () => {});
  show(400);
  follower.track({ mode: 'plain' });
  const release = follower.hold();
  show(0);
  release();
  show(400);
  const place = { lat: 46.001, lon: 30, accuracyM: 5, courseDeg: 0 };
  follower.feed({ ...place, speedMps: 0, leadMs: 0, flags: 0, halfDeg: 0 });
  vi.advanceTimersByTime(2000);
  const numbers = steps.flatMap(({ zoom, padding }) => [zoom, ...Object.values(padding as object)]);
  expect(new Set(numbers)).toEqual(new Set([16, 0]));
});
