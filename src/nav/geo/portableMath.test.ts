import { describe, expect, it } from 'vitest';
import * as portable from './portableMath';

/** Arguments spread over several quarter turns, both signs and many magnitudes, made without `Math`'s functions. */
function* samples(): Generator<[number, number]> {
  let x = 0.1;
  for (let i = 0; i < 20_000; i++) {
    x = (x * 1103.515245 + 0.12345) % 1;
    const y = (x * 7919.7) % 1;
    yield [(x - 0.5) * (i % 3 ? 14 : 3000), (y - 0.5) * 14];
  }
}

const CASES: [
  name: string,
  ours: (x: number, y: number) => number,
  engine: (x: number, y: number) => number,
][] = [
  ['sin', portable.sin, Math.sin],
  ['cos', portable.cos, Math.cos],
  ['atan2', portable.atan2, Math.atan2],
  ['asin', (_, y) => portable.asin(y / 7), (_, y) => Math.asin(y / 7)],
  ['acos', (_, y) => portable.acos(y / 7), (_, y) => Math.acos(y / 7)],
  ['exp', (_, y) => portable.exp(y * 100), (_, y) => Math.exp(y * 100)],
  ['log', x => portable.log(Math.abs(x)), x => Math.log(Math.abs(x))],
  ['hypot', portable.hypot, Math.hypot],
];

describe('portable functions', () => {
  it.each(CASES)('%s agrees with the engine to a few last bits', (_, ours, engine) => {
    let worst = 0;
    for (const [x, y] of samples()) {
      const expected = engine(x, y);
      worst = Math.max(worst, Math.abs(ours(x, y) - expected) / Math.max(Math.abs(expected), 1e-300));
    }
    expect(worst).toBeLessThan(4 * Number.EPSILON);
  });

  // A sum over every bit of every result: it may change with the formulas, never with the engine.
  it('give the bits that every engine gives', () => {
    const value = new Float64Array(1);
    const words = new Uint32Array(value.buffer);
    const sums = CASES.map(([name, ours]) => {
      let sum = 0;
      for (const [x, y] of samples()) {
        value[0] = ours(x, y);
        sum = (Math.imul(sum, 31) + words[0]) | 0;
        sum = (Math.imul(sum, 31) + words[1]) | 0;
      }
      return [name, sum];
    });
    expect(Object.fromEntries(sums)).toMatchInlineSnapshot(`
      {
        "acos": -689734508,
        "asin": 784805095,
        "atan2": 17012869,
        "cos": 1876645583,
        "exp": 1552059264,
        "hypot": -715281353,
        "log": 492350519,
        "sin": -1120499241,
      }
    `);
  });

  it.each([
    [0, -1],
    [-0, -1],
    [0, 1],
    [-0, 1],
    [-0, -0],
    [1, 0],
    [-1, 0],
  ])('atan2(%d, %d) keeps the sign of zero', (y, x) => {
    expect(portable.atan2(y, x)).toBe(Math.atan2(y, x));
  });

  it('keep their limits', () => {
    for (const x of [Number.NaN, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, 0]) {
      expect(portable.exp(x)).toBe(Math.exp(x));
      expect(portable.log(x)).toBe(Math.log(x));
    }
    expect(portable.exp(-800)).toBe(0);
    expect(portable.log(-1)).toBeNaN();
    expect(portable.log(1e-310)).toBeCloseTo(-310 * Math.LN10, 10);
  });

  it('has short cuts for random numbers that change no bit', () => {
    for (const [x] of samples()) expect(portable.cosOfAnyQuarter(x)).toBe(portable.cos(x));
    const range = 2 ** 32;
    const roundRoots = [1, 2, 3, 4].map(exponent => Math.floor(range * Math.SQRT1_2 ** exponent));
    const random = Array.from(samples(), ([, y]) => Math.ceil((Math.abs(y) / 7) ** 4 * range));
    for (const k of [1, 2, 3, range - 1, range, ...roundRoots, ...roundRoots.map(k => k + 1), ...random]) {
      expect(portable.logOfFraction(k)).toBe(portable.log(k / range));
    }
  });
});
