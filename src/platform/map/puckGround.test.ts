import type { Map as MapLibreMap } from 'maplibre-gl';
import { expect, it } from 'vitest';
import { groundAt } from './puckGround';

/** A camera on the equator, 400 px high, at a zoom where a pixel is a metre. */
function camera(bearing: number): MapLibreMap {
  return {
    getCenter: () => ({ lat: 0, lng: 30 }),
    getZoom: () => Math.log2(40_075_016.686 / 512),
    getBearing: () => bearing,
    getPitch: () => 60,
    getVerticalFieldOfView: () => 90,
    transform: { height: 400 },
    project: () => ({ x: 100, y: 300 }),
  } as unknown as MapLibreMap;
}

it.each([
  [0, 'translate(111.2px, 0.0px)'],
  // East is up.
  [90, 'translate(0.0px, -111.2px)'],
])('lays a place down on the ground of a map turned by %d°', (bearing, offset) => {
  const place = { lat: 0, lon: 30 + 111.195 / 111_319.49 };
  const { pxPerM, transform } = groundAt(camera(bearing), place, { x: 90, y: 280 });
  expect(pxPerM).toBeCloseTo(1);
  expect(transform).toBe(`translate(10.0px, 20.0px) perspective(200.0px) rotateX(60.00deg) ${offset}`);
});
