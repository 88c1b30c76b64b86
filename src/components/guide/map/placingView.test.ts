/*
 * Checks that a pan computed for a point, put to rest and read back gives the expected point under
 * the pin, whatever the view's scale, height and top.
 */
import { expect, it } from 'vitest';
import { centreAt, type PlacingView, panTo, restingPan } from './placingView';

const views: PlacingView[] = [
  { scale: 1, height: 430, top: 0 },
  { scale: 1.2, height: 480, top: -130 },
];
const car = { x: 250, y: 210 };

it.each(views)('brings any point under the pin, and the car when it is near: %o', view => {
  const rest = (x: number, y: number) => centreAt(restingPan(panTo({ x, y }, view), car, view), view);
  const close = (x: number, y: number) => ({ x: expect.closeTo(x), y: expect.closeTo(y) });
  expect(rest(200, 100)).toEqual(close(200, 100));
  // The pin is 27.9 units from the car, within the 28 that snap; at 28.1 it stays where it is.
  expect(rest(250, 237.9)).toEqual(close(250, 210));
  expect(rest(250, 238.1)).toEqual(close(250, 238.1));
  // Moved too far, the map springs back until it fills the frame.
  expect(rest(-900, -900)).toEqual(close(-150 + 179, -150 + view.height / 2));
  expect(rest(900, 900)).toEqual(close(510 - 179, 580 - view.height / 2));
});
