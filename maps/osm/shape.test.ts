import { expect, it } from 'vitest';
import { inRing } from '../../src/nav/geo/lines';
import { drawnExtract } from './drawnExtract';
import type { Position } from './extract';
import { shapeOf } from './shape';

it('leaves out what lies between the roads of a region, as a city that is a region of its own', () => {
  const extract = drawnExtract('A-B                  C-D', {
    metres: 1000,
    ways: { AB: { highway: 'primary' }, CD: { highway: 'primary' } },
  });
  const shape = shapeOf(extract, extract.bounds);
  const [a, b, c, d] = [0, 1, 2, 3].map(node => extract.nodes.position(node));
  const middle: Position = [(b[0] + c[0]) / 2, b[1]];
  const isInside = (at: Position) => shape.some(ring => inRing(at, ring));
  expect([a, b, middle, c, d].map(isInside)).toEqual([true, true, false, true, true]);
});
