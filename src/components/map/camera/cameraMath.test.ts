/*
 * Checks the camera arithmetic on a phone-sized view. Framed cameras are tested by projecting a
 * corner of the box back to points with a separate Mercator formula, so an error in the tested
 * code can't cancel itself out. Padding, panning, zooming and the follow shift are compared with
 * numbers worked out by hand.
 */
import { expect, it } from 'vitest';
import { rad } from '../../../nav/geo/angle';
import type { Bounds } from '../../../platform/map';
import {
  FRAME_KEEPS_BETWEEN,
  fittedPadding,
  framedCamera,
  pannedCenter,
  shiftedFollowZoom,
  zoomedCenter,
} from './cameraMath';

const PHONE = { width: 390, height: 844 };
const PADDING = { top: 300, bottom: 260, left: 60, right: 60 };
const ODESA = { lat: 46.48, lon: 30.72 };

/** Where a place lies in a view of this size, seen from a camera that looks at the middle of what the padding leaves. */
function placed(place: typeof ODESA, { center, zoom }: ReturnType<typeof framedCamera>) {
  // The world is 512 points wide at zoom 0 and doubles with each level; `y` below gives shares of
  // that width, growing northwards, hence the minus in the result.
  const world = 512 * 2 ** zoom;
  const y = (lat: number) => Math.asinh(Math.tan(rad(lat))) / (2 * Math.PI);
  const middle = { x: PHONE.width / 2, y: (PADDING.top + PHONE.height - PADDING.bottom) / 2 };
  return [
    middle.x + ((place.lon - center.lon) / 360) * world,
    middle.y - (y(place.lat) - y(center.lat)) * world,
  ];
}

it('frames a box between the paddings', () => {
  const tall: Bounds = [30.6, 46.3, 30.61, 46.6];
  const [x, top] = placed({ lon: 30.605, lat: 46.6 }, framedCamera(tall, PADDING, PHONE));
  expect([x, top]).toEqual([expect.closeTo(195), expect.closeTo(300)]);
  const wide: Bounds = [30, 46.3, 31, 46.31];
  expect(placed({ lon: 31, lat: 46.3 }, framedCamera(wide, PADDING, PHONE))[0]).toBeCloseTo(330);

  // A box without width or height allows an infinite zoom, which the cap brings down to 18.
  const point: Bounds = [30.72, 46.48, 30.72, 46.48];
  expect(framedCamera(point, PADDING, PHONE)).toEqual({
    zoom: 18,
    center: { lat: expect.closeTo(46.48, 9), lon: 30.72 },
  });
  // 390 - 400 - 60 leaves -70 points, taken as 0; its logarithm is minus infinity, which is raised
  // to zoom 0.
  expect(framedCamera(tall, { ...PADDING, left: 400 }, PHONE).zoom).toBe(0);
});

it('leaves two fifths of a low view free', () => {
  // Top and bottom take 560 of 500 points but may take 300, so both shrink by 300 / 560; the
  // sides' 120 stay below their limit of 234.
  const low = fittedPadding(PADDING, { width: 390, height: 500 });
  expect(low).toEqual({
    top: expect.closeTo(160.7, 1),
    bottom: expect.closeTo(139.3, 1),
    left: 60,
    right: 60,
  });
  expect(fittedPadding(PADDING, { width: 0, height: 0 })).toEqual(PADDING);
  // Enough between cards, which hide what is behind them.
  expect(fittedPadding(PADDING, { width: 390, height: 630 }, FRAME_KEEPS_BETWEEN)).toEqual(PADDING);
});

it('pans and zooms about a place', () => {
  const corner = { lat: 46.5, lon: 30.7 };
  expect(pannedCenter(ODESA, ODESA, corner)).toEqual({
    lat: expect.closeTo(46.5, 9),
    lon: expect.closeTo(30.7, 9),
  });
  // Factor 2 halves the distance to the fixed place: 30.7 + 0.02 / 2 = 30.71.
  const nearer = zoomedCenter(ODESA, corner, 2);
  expect(nearer.lon).toBeCloseTo(30.71, 9);
  expect(zoomedCenter(nearer, corner, 0.5).lat).toBeCloseTo(ODESA.lat, 9);
  expect(zoomedCenter(ODESA, null, 2)).toBe(ODESA);
  expect([shiftedFollowZoom(1.5, 1), shiftedFollowZoom(-3.5, -1)]).toEqual([2, -4]);
});
