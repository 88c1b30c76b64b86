import { exp } from '../../../nav/geo/portableMath';

/** Less probability than this moves nowhere and is not worth a look. */
const NEGLIGIBLE = 1e-12;
/** A step is never sharper than this, in cells. */
const LEAST_SPREAD = 0.3;
/** So many sigmas away a normal curve is too small for a number. */
const UNDERFLOW_SIGMAS = 39;

/** Gives a factor for the probability of one cell at one scale. */
export type CellFactor = (cell: number, scale: number) => number;

/**
 * How probable it is that the car is in each cell of a route while its sensors read low by each scale. A route
 * may have a hundred thousand cells and the car is in a few hundred of them: every step looks only at those.
 */
export class RouteGrid {
  /** One row of cells for each scale. All cells outside `first` to `last` are 0. */
  private readonly p: Float64Array;
  private first = 0;
  private last = 0;
  private readonly scratch: readonly [Float64Array, Float64Array];
  /** What rounding to whole cells has held back, by scale: a crawling car would never leave its cell. */
  private readonly owed: Float64Array;

  constructor(
    readonly cells: number,
    private readonly scales: readonly number[],
    private readonly prior: readonly number[],
  ) {
    this.p = new Float64Array(cells * scales.length);
    this.scratch = [new Float64Array(cells), new Float64Array(cells)];
    this.owed = new Float64Array(scales.length);
  }

  /** Begins with a normal curve about a cell. */
  start(centre: number, sigma: number): void {
    this.p.fill(0);
    this.first = this.clip(Math.floor(centre - UNDERFLOW_SIGMAS * sigma));
    this.last = this.clip(Math.ceil(centre + UNDERFLOW_SIGMAS * sigma));
    for (let i = this.first; i <= this.last; i++) {
      const density = exp(-0.5 * ((i - centre) / sigma) * ((i - centre) / sigma));
      for (let s = 0; s < this.scales.length; s++) this.p[s * this.cells + i] = this.prior[s] * density;
    }
    this.normalise();
  }

  /** Moves on by a measured distance and spreads; both in cells. At the end of the route all gathers. */
  move(distance: number, spread: number): void {
    const { cells, p } = this;
    const [target] = this.scratch;
    const width = Math.ceil(3 * Math.max(LEAST_SPREAD, spread));
    const kernel = new Float64Array(2 * width + 2);
    let [newFirst, newLast] = [cells - 1, 0];
    for (let s = 0; s < this.scales.length; s++) {
      const shift = this.scales[s] * distance + this.owed[s];
      const from = Math.floor(shift) - width;
      this.owed[s] = shift - fillKernel(kernel, from, shift, Math.max(LEAST_SPREAD, spread));
      const row = s * cells;
      let [lowest, highest] = [cells, -1];
      for (let i = this.first; i <= this.last; i++) {
        const mass = p[row + i];
        p[row + i] = 0;
        if (mass < NEGLIGIBLE) continue;
        if (highest < 0) lowest = i;
        highest = i;
        for (let k = 0; k < kernel.length; k++) {
          const to = i + from + k;
          if (to >= 0) target[to < cells ? to : cells - 1] += mass * kernel[k];
        }
      }
      if (highest < 0) continue;
      const low = this.clip(lowest + from);
      const high = this.clip(highest + from + kernel.length - 1);
      p.set(target.subarray(low, high + 1), row + low);
      target.fill(0, low, high + 1);
      newFirst = Math.min(newFirst, low);
      newLast = Math.max(newLast, high);
    }
    this.first = Math.min(newFirst, newLast);
    this.last = newLast;
  }

  /** Spreads a share of everything about as far as `radius` cells. */
  leak(share: number, radius: number): void {
    const { p, cells, scratch } = this;
    const [a, b] = scratch;
    const [low, high] = [this.clip(this.first - 3 * radius), this.clip(this.last + 3 * radius)];
    for (let s = 0; s < this.scales.length; s++) {
      const row = s * cells;
      a.set(p.subarray(row + this.first, row + this.last + 1), this.first);
      // Three moving averages in a row are nearly a normal curve.
      for (let pass = 0; pass < 3; pass++) {
        const [from, to] = pass === 1 ? [b, a] : [a, b];
        average(from, to, { radius, low, high });
      }
      for (let i = low; i <= high; i++) p[row + i] += share * (b[i] - p[row + i]);
      a.fill(0, low, high + 1);
      b.fill(0, low, high + 1);
    }
    this.first = low;
    this.last = high;
  }

  /** Draws a share of everything back to the scales expected beforehand. */
  mixScales(share: number): void {
    const { p, cells, scales, prior } = this;
    for (let i = this.first; i <= this.last; i++) {
      const mass = this.massOf(i);
      for (let s = 0; s < scales.length; s++) {
        const at = s * cells + i;
        p[at] += share * (prior[s] * mass - p[at]);
      }
    }
  }

  /** Multiplies every probability by a factor. Gives the mean factor before that. */
  weigh(factor: CellFactor): number {
    const { p, cells } = this;
    let sum = 0;
    for (let s = 0; s < this.scales.length; s++) {
      for (let i = this.first; i <= this.last; i++) {
        const mass = p[s * cells + i];
        if (mass === 0) continue;
        const weight = factor(i, s);
        sum += mass * weight;
        p[s * cells + i] = mass * weight;
      }
    }
    this.normalise();
    return sum;
  }

  /** The mean of a value over the cells. */
  mean(value: (cell: number) => number): number {
    let [sum, total] = [0, 0];
    for (let i = this.first; i <= this.last; i++) {
      const mass = this.massOf(i);
      sum += mass * value(i);
      total += mass;
    }
    return total > 0 ? sum / total : 0;
  }

  /**
   * Puts everything but the share `keep` where `fresh` says, between two cells. Does nothing and gives false
   * when `fresh` is 0 everywhere.
   */
  relocate(keep: number, [low, high]: readonly [number, number], fresh: CellFactor): boolean {
    const { p, cells, scales } = this;
    const width = high - low + 1;
    const values = new Float64Array(width * scales.length);
    let total = 0;
    for (let s = 0; s < scales.length; s++) {
      for (let i = 0; i < width; i++) {
        const value = fresh(low + i, s);
        values[s * width + i] = value;
        total += value;
      }
    }
    if (!(total > 0)) return false;
    for (let s = 0; s < scales.length; s++) {
      for (let i = this.first; i <= this.last; i++) p[s * cells + i] *= keep;
      for (let i = 0; i < width; i++) p[s * cells + low + i] += ((1 - keep) * values[s * width + i]) / total;
    }
    this.first = Math.min(this.first, low);
    this.last = Math.max(this.last, high);
    this.normalise();
    return true;
  }

  /** The likeliest cell, and the likeliest scale there; of equals the first. */
  best(): { cell: number; scale: number } {
    let cell = this.first;
    let most = -1;
    for (let i = this.first; i <= this.last; i++) {
      const mass = this.massOf(i);
      if (mass > most) [cell, most] = [i, mass];
    }
    let scale = 0;
    for (let s = 1; s < this.scales.length; s++) {
      if (this.p[s * this.cells + cell] > this.p[scale * this.cells + cell]) scale = s;
    }
    return { cell, scale };
  }

  /** Probability of a cell at any scale. */
  massOf(cell: number): number {
    let sum = 0;
    for (let at = cell; at < this.p.length; at += this.cells) sum += this.p[at];
    return sum;
  }

  private normalise(): void {
    let sum = 0;
    for (let i = this.first; i <= this.last; i++) sum += this.massOf(i);
    if (!(sum > 0)) return;
    for (let s = 0; s < this.scales.length; s++) {
      for (let i = this.first; i <= this.last; i++) this.p[s * this.cells + i] /= sum;
    }
  }

  private clip(cell: number): number {
    return Math.min(this.cells - 1, Math.max(0, cell));
  }
}

/** Fills in the weights of whole cells from `from` on for a step of `shift` cells. Gives their mean step. */
function fillKernel(kernel: Float64Array, from: number, shift: number, spread: number): number {
  let [sum, steps] = [0, 0];
  for (let k = 0; k < kernel.length; k++) {
    const off = (from + k - shift) / spread;
    kernel[k] = exp(-0.5 * off * off);
    sum += kernel[k];
    steps += kernel[k] * (from + k);
  }
  for (let k = 0; k < kernel.length; k++) kernel[k] /= sum;
  return steps / sum;
}

/** The moving average of `from`, which is 0 outside `low` to `high`, as far as it lies between them. */
function average(
  from: Float64Array,
  to: Float64Array,
  { radius, low, high }: { radius: number; low: number; high: number },
): void {
  const width = 2 * radius + 1;
  let sum = 0;
  for (let i = low; i < low + radius && i <= high; i++) sum += from[i];
  for (let i = low; i <= high; i++) {
    if (i + radius <= high) sum += from[i + radius];
    if (i - radius - 1 >= low) sum -= from[i - radius - 1];
    to[i] = Math.max(0, sum) / width; // rounding may leave a hair less than nothing
  }
}
