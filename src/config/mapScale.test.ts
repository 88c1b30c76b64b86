import { expect, test } from 'vitest';
import { fitCircleZoom, metresPerPoint } from './mapScale';

test.each([
  [5, 16],
  [500, 13.5],
  [5000, 10],
  [50_000, 9],
  [0, 16],
])('a circle of %d m fits at zoom %d', (radiusM, zoom) => {
  expect(fitCircleZoom(50, { radiusM, radiusPt: 140, maxZoom: 16 })).toBe(zoom);
  if (zoom > 9 && zoom < 16) expect(radiusM / metresPerPoint(50, zoom)).toBeLessThanOrEqual(140);
});
