// @vitest-environment happy-dom
import type { Map as MapLibreMap } from 'maplibre-gl';
import { expect, it, vi } from 'vitest';
import { createDrift } from './drift';
import type { Look } from './followLook';

it.each([
  { kph: 10, tookMs: 5, restsMs: 150, easing: 'steps(15, start)' },
  { kph: 45, tookMs: 5, restsMs: 150, easing: 'steps(15, start)' },
  { kph: 130, tookMs: 5, restsMs: 71, easing: 'linear' },
  { kph: 15, turnDegPerS: 30, tookMs: 5, restsMs: 0 },
  // On a slow phone the map's edges have to wait.
  { kph: 15, turnDegPerS: 30, tookMs: 60, restsMs: 43, easing: 'steps(15, start)' },
])('rests after a picture: $kph km/h, $turnDegPerS° a second, drawn in $tookMs ms', drive => {
  const { kph, turnDegPerS = 0, tookMs, restsMs, easing } = drive;
  const canvas = document.createElement('canvas');
  const animate = vi.fn((_frames: object[], _timing: object) => ({ startTime: 0, cancel() {} }));
  Object.assign(canvas, { animate });
  const map = {
    getCanvas: () => canvas,
    transform: { width: 393, height: 852 },
    getVerticalFieldOfView: () => 36.87,
  };
  const from: Look = { lat: 46.4, lon: 30.7, zoom: 17, pitch: 50, bearing: 0, anchor: { x: 0.5, y: 0.8 } };
  const lookAfter = (ms: number) => ({
    ...from,
    lat: from.lat + ((kph / 3.6) * (ms / 1000)) / 111_195,
    bearing: (turnDegPerS * ms) / 1000,
  });

  const drift = createDrift(map as unknown as MapLibreMap);
  expect(drift.begin(from, lookAfter, tookMs)).toBeCloseTo(restsMs, 0);
  // Without an easing in the case both sides are undefined: no animation may have started.
  expect(animate.mock.lastCall?.[1]).toEqual(easing && expect.objectContaining({ easing }));
});
