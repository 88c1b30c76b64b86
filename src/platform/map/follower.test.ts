// @vitest-environment happy-dom
import type { JumpToOptions } from 'maplibre-gl';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFollower } from './follower';
import type { SteppedMap } from './steppedMap';

beforeEach(() => {
  // The fake clock drives both the animation frames and the rests between pictures, so the tests
  // advance it instead of waiting.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A map that only notes the camera's steps. */
function follow() {
  const container = document.body.appendChild(document.createElement('div'));
  const steps: JumpToOptions[] = [];
  /** Pictures that move by themselves. */
  const drifting = new Set<object>();
  const animate = () => {
    // A cancelled animation leaves the set, so its size tells whether a picture is under way.
    const animation = { cancel: () => drifting.delete(animation) };
    drifting.add(animation);
    return animation;
  };
  const canvas = Object.assign(document.createElement('canvas'), { animate });
  // Keeps one listener for each type, which is enough because the follower registers each type
  // once.
  const listeners = new Map<string, (event: object) => void>();
  const map = {
    isCovered: false,
    transform: { width: 400, height: 800 },
    getContainer: () => container,
    getCanvas: () => canvas,
    // The camera stays here whatever jumpTo is told, so each frame compares the car with this same
    // place.
    getCenter: () => ({ lat: 46, lng: 30 }),
    getZoom: () => 16,
    getPitch: () => 0,
    getVerticalFieldOfView: () => 37,
    getBearing: () => 0,
    getPadding: () => ({}),
    project: () => ({ x: 0, y: 0 }),
    jumpTo: (step: JumpToOptions) => steps.push(step),
    on: (type: string, listener: (event: object) => void) => listeners.set(type, listener),
    step: (change: () => void) => change(),
    endSteps() {},
  };
  const follower = createFollower(map as unknown as SteppedMap, () => {});
  const feed = (lat: number, leadMs: number, accuracyM = 5) =>
    follower.feed({ lat, lon: 30, accuracyM, courseDeg: 0, speedMps: 0, leadMs, flags: 0, halfDeg: 0 });
  /** The driver moves the map by the keyboard. */
  const pressKey = () => listeners.get('movestart')!({ originalEvent: new KeyboardEvent('keydown') });
  return { follower, map, feed, steps, drifting, pressKey };
}

it('goes on with the car when another movement of the camera ended behind another screen', () => {
  const { follower, map, feed, steps } = follow();
  follower.track({ mode: 'plain' });
  const release = follower.hold();
  map.isCovered = true;
  // Released while covered, the hold leaves no catching up behind; the next frame with a car sets
  // out from the map's own look.
  release();
  map.isCovered = false;
  feed(46.001, 0);
  vi.advanceTimersByTime(2000);
  // The centre moves with the car and is left out. Zoom and padding have to stay 16 and 0, and a
  // single NaN would be one more member of the set.
  const numbers = steps.flatMap(({ zoom, padding }) => [zoom, ...Object.values(padding as object)]);
  expect(new Set(numbers)).toEqual(new Set([16, 0]));
});

it('draws the map anew when the car moves, not when its circle grows', () => {
  const { follower, feed, steps } = follow();
  // With a duration of 0 the camera has arrived at once, so a step can come only from a changed
  // look.
  follower.track({ mode: 'course', durationMs: 0 });
  for (const accuracyM of [5, 20, 80]) {
    feed(46, 0, accuracyM);
    vi.advanceTimersByTime(1000);
  }
  // The car stands exactly at the map's centre with a course equal to its bearing: only the
  // accuracy changed.
  expect(steps).toEqual([]);
  feed(46.001, 0);
  vi.advanceTimersByTime(1000);
  expect(steps).not.toEqual([]);
});

it('glides with the car also in a window that was opened later', () => {
  const laterMs = 5000;
  const { requestAnimationFrame } = globalThis;
  // This window's zero lies 5 seconds later, so its frames carry times 5000 ms smaller than the
  // test's own clock.
  const view = vi.spyOn(document, 'defaultView', 'get').mockReturnValue({
    performance: { timeOrigin: performance.timeOrigin + laterMs },
    requestAnimationFrame: (run: FrameRequestCallback) => requestAnimationFrame(ms => run(ms - laterMs)),
  } as unknown as typeof document.defaultView);
  const { follower, feed, steps } = follow();
  // The follower asks for its window only while it is created, so the real one can come back here.
  view.mockRestore();
  follower.track({ mode: 'plain', durationMs: 0 });
  feed(46, 0);
  feed(46.001, 1000);
  vi.advanceTimersByTime(1000);
  const places = steps.map(({ center }) => (center as [lon: number, lat: number])[1]);
  // The glide from 46 to 46.001 takes the second that the clock advances, so the middle step
  // should lie near 46.0005.
  const middle = places[Math.floor(places.length / 2)];
  expect(middle).toBeGreaterThan(46.0003);
  expect(middle).toBeLessThan(46.0007);
});

it('stops the picture under a finger, whenever that comes', () => {
  const { follower, feed, drifting } = follow();
  follower.track({ mode: 'plain', durationMs: 0 });
  let stopped = 0;
  for (let second = 0; second < 10; second++) {
    feed(46 + 0.00005 * second, 1000);
    // The finger comes 7 ms later in each round, from 300 to 363 ms, to meet different moments of
    // a rest. The advance after the release fills each round up to 1000 ms.
    vi.advanceTimersByTime(300 + 7 * second);
    stopped += drifting.size;
    const release = follower.hold();
    expect(drifting.size).toBe(0);
    release();
    vi.advanceTimersByTime(700 - 7 * second);
  }
  // At least one round must have caught a moving picture, or the checks in the loop would prove
  // nothing.
  expect(stopped).toBeGreaterThan(0);
});

it('stops the picture for somebody who moves the map by the keyboard', () => {
  const { follower, feed, drifting, pressKey } = follow();
  follower.track({ mode: 'plain', durationMs: 0 });
  feed(46, 0);
  feed(46.00005, 1000);
  vi.advanceTimersByTime(300);
  expect(drifting.size).toBe(1);
  // No pointerdown comes before this, so the movestart listener alone has to end the drift.
  pressKey();
  vi.advanceTimersByTime(300);
  // Tracking has ended as well, so the further 300 ms start no new picture.
  expect(drifting.size).toBe(0);
});
