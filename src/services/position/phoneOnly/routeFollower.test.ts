/*
 * Checks the grid of probabilities along a route, and the follower that estimates the car's place
 * on that route. The grid is compared with a slow reference that gets the same calls in the same
 * order, as its steps build on the state left by earlier ones. The follower is driven by a car
 * whose true place is known, with sensors that may read low. Distances are metres along the line,
 * so a bend's place is the sum of the legs before it.
 */
import { describe, expect, it } from 'vitest';
import { deg } from '../../../nav/geo/angle';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import { lineThrough, type Point } from './flatRouteLine';
import { RouteFollower } from './routeFollower';
import { RouteGrid } from './routeGrid';
import { ExactCar } from './testing/exactCar';

/** The same grid written out plainly: every cell of every row, every time. */
class PlainGrid {
  /**
   * One row for each scale, one column for each cell of the route; a value is the probability of
   * that pair.
   */
  readonly rows: number[][];
  /**
   * The part of a move, in cells, that the weighted whole steps missed. It goes into the next
   * move, so that rounding does not add up to a drift.
   */
  private readonly owed: number[];

  constructor(
    private readonly cells: number,
    private readonly scales: number[],
    private readonly prior: number[],
  ) {
    this.rows = scales.map(() => new Array(cells).fill(0));
    this.owed = scales.map(() => 0);
  }

  private each(change: (p: number, cell: number, scale: number) => number): void {
    this.rows.forEach((row, s) => {
      this.rows[s] = row.map((p, i) => change(p, i, s));
    });
  }

  private normalise(): void {
    const sum = this.rows.flat().reduce((a, b) => a + b, 0);
    this.each(p => p / sum);
  }

  start(centre: number, sigma: number): void {
    this.each((_, i, s) => this.prior[s] * Math.exp(-0.5 * ((i - centre) / sigma) ** 2));
    this.normalise();
  }

  /**
   * Spreads a row over whole steps around the scaled distance. With distance 2, scale 1.4, spread
   * 0.5 and nothing owed, the shift is 2.8 and the width 2, so the steps run from 0 to 5.
   */
  move(distance: number, spread: number): void {
    const width = Math.ceil(3 * spread);
    this.rows.forEach((row, s) => {
      const shift = this.scales[s] * distance + this.owed[s];
      const steps = Array.from({ length: 2 * width + 2 }, (_, k) => Math.floor(shift) - width + k);
      const weights = steps.map(step => Math.exp(-0.5 * ((step - shift) / spread) ** 2));
      const total = weights.reduce((a, b) => a + b, 0);
      this.owed[s] = shift - steps.reduce((sum, step, k) => sum + (step * weights[k]) / total, 0);
      const moved = new Array(this.cells).fill(0);
      row.forEach((p, i) => {
        if (p < 1e-12) return;
        steps.forEach((step, k) => {
          // The walls differ: what would pass the end gathers in the last cell, while what falls
          // before the start is lost. The sum can thus drop below 1 until weigh() normalises
          // again.
          if (i + step >= 0) moved[Math.min(this.cells - 1, i + step)] += (p * weights[k]) / total;
        });
      });
      this.rows[s] = moved;
    });
  }

  leak(share: number, radius: number): void {
    // Divides by the full width at the walls too, so some probability leaks out there. Three
    // passes give a bell shape that reaches three radii to either side.
    const average = (row: number[]) =>
      row.map((_, i) => {
        // Without the lower bound a negative index would count from the end of the row.
        const near = row.slice(Math.max(0, i - radius), i + radius + 1);
        return near.reduce((a, b) => a + b, 0) / (2 * radius + 1);
      });
    this.rows.forEach((row, s) => {
      const blurred = average(average(average(row)));
      this.rows[s] = row.map((p, i) => (1 - share) * p + share * blurred[i]);
    });
  }

  mixScales(share: number): void {
    // Taken before the rows change. As the prior sums to 1, a cell keeps its mass: 0.1 held by the
    // first scale alone becomes 0.092, 0.005 and 0.003 at a share of 0.1.
    const mass = this.rows[0].map((_, i) => this.massOf(i));
    this.each((p, i, s) => (1 - share) * p + share * this.prior[s] * mass[i]);
  }

  weigh(factor: (cell: number, scale: number) => number): void {
    this.each((p, i, s) => p * factor(i, s));
    this.normalise();
  }

  massOf(cell: number): number {
    return this.rows.reduce((sum, row) => sum + row[cell], 0);
  }
}

it('keeps the same probabilities as a grid that looks at every cell', () => {
  const random = new Rng(17);
  const cells = 300;
  const [scales, prior] = [
    [0.8, 1, 1.4],
    [0.2, 0.5, 0.3],
  ];
  const [fast, plain] = [new RouteGrid(cells, scales, prior), new PlainGrid(cells, scales, prior)];
  for (let round = 0; round < 60; round++) {
    // Drawn once a round, outside the loop over the grids, so that both get the same numbers.
    const [distance, spread, share] = [6 * random.uniform(), 0.3 + random.uniform(), 0.1 * random.uniform()];
    const good = random.index(cells);
    for (const grid of [fast, plain]) {
      // The car starts at both ends and in between, so that probability runs into the walls.
      if (round % 20 === 0) grid.start([0, 150, 290][round / 20], 3);
      grid.move(distance, spread);
      grid.mixScales(share);
      grid.leak(share, 4);
      // The factor is never below 0.3, so the sum stays above zero. In the rounds between, the
      // grids must agree without being normalised.
      if (round % 5 === 0) grid.weigh((i, s) => 0.3 + (Math.abs(i - good) < 40 ? s : 0));
    }
    for (let i = 0; i < cells; i++) expect(fast.massOf(i)).toBeCloseTo(plain.massOf(i), 10);
    const { cell, scale } = fast.best();
    // Compares probabilities and not indices, so that two cells almost equally likely may be
    // picked differently.
    expect(plain.massOf(cell)).toBeCloseTo(Math.max(...plain.rows[0].map((_, i) => plain.massOf(i))), 10);
    expect(plain.rows[scale][cell]).toBeCloseTo(Math.max(...plain.rows.map(row => row[cell])), 10);
  }
});

/** A way that turns north and east by turns. */
const STAIRS: Point[] = [
  [0, 0],
  [700, 0],
  [700, 400],
  [1900, 400],
  [1900, 1300],
  [2300, 1300],
];

const LONG_WAY: Point[] = [
  [0, 0],
  [2000, 0],
  [2000, 900],
];

describe('a car on its route', () => {
  it('is held by the route’s bends while its sensors read low', () => {
    const follower = new RouteFollower(lineThrough(STAIRS));
    // Taken at face value, the sensors would put the car at 2025 m instead of 2700 m.
    const car = new ExactCar(STAIRS).drive(s => follower.step(s), 2700, { reads: 0.75 });
    const { alongM, scale } = follower.estimate();
    expect(Math.abs(alongM - car.alongM)).toBeLessThan(60);
    expect(scale).toBeCloseTo(1 / 0.75, 0);
    const turns = follower.takeTurns();
    // Bends at 700, 1100 and 2300 m, in tens of degrees; a left turn counts as negative.
    expect(turns.map(({ turnedRad }) => Math.round(deg(turnedRad) / 10))).toEqual([-9, 9, -9]);
    expect(turns.every(({ fit, jumpedM }) => fit > 0.5 && jumpedM === undefined)).toBe(true);
    expect(follower.takeTurns()).toEqual([]);
  });

  it('goes as far however often somebody asks where it is', () => {
    const line: Point[] = [
      [0, 0],
      [5000, 0],
    ];
    // With a single scale of 1, no other scale can make up for distance lost or gained by asking.
    const follower = new RouteFollower(lineThrough(line), { scales: [1] }, 1000);
    new ExactCar(line, 1000).drive(
      step => {
        follower.step(step);
        follower.estimate();
      },
      240,
      { mps: 2 },
    );
    expect(Math.abs(follower.estimate().alongM - 1240)).toBeLessThan(15);
  });

  it('is moved to the bend that it must have taken', () => {
    const follower = new RouteFollower(lineThrough(STAIRS), { leakPerS: 0 });
    // In truth 400 m farther on: the corner comes where the route goes straight on.
    const car = new ExactCar(STAIRS, 400).drive(s => follower.step(s), 420);
    const [turn] = follower.takeTurns();
    expect(turn.fit).toBeLessThan(0.5);
    expect(turn.jumpedM).toBeGreaterThan(turn.before.alongM + 300);
    expect(Math.abs(follower.estimate().alongM - car.alongM)).toBeLessThan(200);
  });

  it('is moved by a fix far away, drawn by one nearby, and not by one that repeats', () => {
    const follower = new RouteFollower(lineThrough(LONG_WAY));
    // The only bend lies at 2000 m, so nothing corrects the low readings before the fix: 1800 m
    // read as 720 m.
    const car = new ExactCar(LONG_WAY).drive(s => follower.step(s), 1800, { reads: 0.4 });
    follower.fix(car.tUs, ...car.at, 100);
    expect(follower.takeFixJumps()).toEqual([expect.objectContaining({ accM: 100 })]);
    expect(Math.abs(follower.estimate().alongM - car.alongM)).toBeLessThan(100);
    const settled = follower.estimate();
    // The same place at the same moment tells nothing new, even with a better accuracy, so the
    // estimate must stay exactly equal.
    follower.fix(car.tUs, ...car.at, 20);
    expect(follower.estimate()).toEqual(settled);
  });

  it('is as sure of its place at the end of the route as before', () => {
    const follower = new RouteFollower(lineThrough(STAIRS));
    const car = new ExactCar(STAIRS).drive(s => follower.step(s), 3300);
    const before = follower.estimate().sigmaM;
    // Ends at 3590 m of 3600 m, past the last bend at 3200 m, where probability runs up against
    // the end of the route.
    car.drive(s => follower.step(s), 290);
    expect(follower.estimate().sigmaM).toBeLessThan(before + 20);
  });
});
