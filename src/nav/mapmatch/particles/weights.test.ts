/*
 * Pins down the random sequence, the byte-wise sort and the fallback of the weighing.
 */
import { expect, it } from 'vitest';
import { Particles } from './particles';
import { Rng } from './rng';
import { heaviestFirst, normalize } from './weights';

it('draws the same numbers for ever, or recorded drives would no longer replay', () => {
  const random = new Rng(1);
  const drawn = [random.uniform(), random.uniform(), random.uniform()];
  // Exact values, so any change to the generator's mixing or seeding shows here.
  expect(drawn).toEqual([0.6270739405881613, 0.002735721180215478, 0.5274470399599522]);
  expect(new Rng(1).gauss()).toBeCloseTo(1.4043387784152637, 14);
});

it('puts particles in the order that sorting them plainly would', () => {
  const random = new Rng(4);
  // Going from 500 down to 60 also shows that the sort's shared table carries nothing over between
  // calls.
  for (const count of [1, 7, 500, 60]) {
    // Few different weights, so that many are equal.
    const logw = Float64Array.from({ length: count }, () => -random.index(20) / 3);
    const plainly = Array.from(logw.keys()).sort((a, b) => logw[b] - logw[a] || a - b);
    expect(Array.from(heaviestFirst(logw, count))).toEqual(plainly);
  }
});

it('starts even again when every particle has lost all weight', () => {
  // Neither value gives a finite maximum, so normalizing falls back to 1/4 for each of the four.
  for (const lost of [Number.NEGATIVE_INFINITY, Number.NaN]) {
    const p = new Particles(4);
    p.logw.fill(lost);
    normalize(p);
    expect([...p.w]).toEqual([0.25, 0.25, 0.25, 0.25]);
  }
});
