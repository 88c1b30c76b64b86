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
 * may have a hundred thousand cells and the car is in a few hundred of them: only those are held and looked at.
 */
export class RouteGrid {
  /** One row for each scale, of the `width` cells from `base` on. All cells outside `first` to `last` are 0. */
  private p = new Float64Array(0);
  private base = 0;
  private width = 0;
  private first = 0;
  private last = -1;
  /** Two rows of zeros to work in. */
  private scratch: readonly [Float64Array, Float64Array] = [this.p, this.p];
  /** What rounding to whole cells has held back, by scale: a crawling car would never leave its cell. */
  private readonly owed: Float64Array;

  constructor(
    readonly cells: number,
    private readonly scales: readonly number[],
    private readonly prior: readonly number[],
  ) {
    this.owed = new Float64Array(scales.length);
  }

  /** Begins with a normal curve about a cell. */
  start(centre: number, sigma: number): void {
    this.p.fill(0);
    this.last = this.first - 1;
    this.hold(Math.floor(centre - UNDERFLOW_SIGMAS * sigma), Math.ceil(centre + UNDERFLOW_SIGMAS * sigma));
    for (let i = this.first; i <= this.last; i++) {
      const density = exp(-0.5 * ((i - centre) / sigma) * ((i - centre) / sigma));
      for (let s = 0; s < this.scales.length; s++) this.p[this.at(i, s)] = this.prior[s] * density;
    }
    this.normalise();
  }

  /** Moves on by a measured distance and spreads; both in cells. At the end of the route all gathers. */
  move(distance: number, spread: number): void {
    const { cells, scales, owed } = this;
    const sigma = Math.max(LEAST_SPREAD, spread);
    const reach = Math.ceil(3 * sigma);
    const kernel = new Float64Array(2 * reach + 2);
    const shifts = scales.map((scale, s) => scale * distance + owed[s]);
    const [oldFirst, oldLast] = [this.first, this.last];
    this.hold(
      oldFirst + Math.floor(Math.min(...shifts)) - reach,
      oldLast + Math.floor(Math.max(...shifts)) + reach + 1,
    );

    const { p, base } = this;
    const [target] = this.scratch;
    let [newFirst, newLast] = [cells, -1];
    for (let s = 0; s < scales.length; s++) {
      const from = Math.floor(shifts[s]) - reach;
      owed[s] = shifts[s] - fillKernel(kernel, from, shifts[s], sigma);
      const row = this.at(0, s);
      let [lowest, highest] = [cells, -1];
      for (let i = oldFirst; i <= oldLast; i++) {
        const mass = p[row + i];
        p[row + i] = 0;
        if (mass < NEGLIGIBLE) continue;
        if (highest < 0) lowest = i;
        highest = i;
        for (let k = 0; k < kernel.length; k++) {
          const to = i + from + k;
          if (to >= 0) target[(to < cells ? to : cells - 1) - base] += mass * kernel[k];
        }
      }
      if (highest < 0) continue;
      const low = this.clip(lowest + from);
      const high = this.clip(highest + from + kernel.length - 1);
      p.set(target.subarray(low - base, high + 1 - base), row + low);
      target.fill(0, low - base, high + 1 - base);
      newFirst = Math.min(newFirst, low);
      newLast = Math.max(newLast, high);
    }
    this.first = Math.min(newFirst, cells - 1);
    this.last = newLast;
  }

  /** Spreads a share of everything about as far as `radius` cells. */
  leak(share: number, radius: number): void {
    const [oldFirst, oldLast] = [this.first, this.last];
    this.hold(oldFirst - 3 * radius, oldLast + 3 * radius);
    const { p, base, first, last } = this;
    const [a, b] = this.scratch;
    const range = { radius, low: first - base, high: last - base };
    for (let s = 0; s < this.scales.length; s++) {
      const row = this.at(0, s);
      a.set(p.subarray(row + oldFirst, row + oldLast + 1), oldFirst - base);
      // Three moving averages in a row are nearly a normal curve.
      average(a, b, range);
      average(b, a, range);
      average(a, b, range);
      for (let i = first; i <= last; i++) p[row + i] += share * (b[i - base] - p[row + i]);
      a.fill(0, range.low, range.high + 1);
      b.fill(0, range.low, range.high + 1);
    }
  }

  /** Draws a share of everything back to the scales expected beforehand. */
  mixScales(share: number): void {
    const { p, scales, prior } = this;
    for (let i = this.first; i <= this.last; i++) {
      const mass = this.massOf(i);
      for (let s = 0; s < scales.length; s++) {
        const at = this.at(i, s);
        p[at] += share * (prior[s] * mass - p[at]);
      }
    }
  }

  /** Multiplies every probability by a factor. Gives the mean factor before that. */
  weigh(factor: CellFactor): number {
    const { p } = this;
    let sum = 0;
    for (let s = 0; s < this.scales.length; s++) {
      const row = this.at(0, s);
      for (let i = this.first; i <= this.last; i++) {
        const mass = p[row + i];
        if (mass === 0) continue;
        const weight = factor(i, s);
        sum += mass * weight;
        p[row + i] = mass * weight;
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
    const { scales } = this;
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
    this.hold(Math.min(low, this.first), Math.max(high, this.last));
    const { p } = this;
    for (let s = 0; s < scales.length; s++) {
      const row = this.at(0, s);
      for (let i = this.first; i <= this.last; i++) p[row + i] *= keep;
      for (let i = 0; i < width; i++) p[row + low + i] += ((1 - keep) * values[s * width + i]) / total;
    }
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
      if (this.p[this.at(cell, s)] > this.p[this.at(cell, scale)]) scale = s;
    }
    return { cell, scale };
  }

  /** Probability of a cell at any scale. */
  massOf(cell: number): number {
    if (cell < this.first || cell > this.last) return 0;
    let sum = 0;
    for (let at = cell - this.base; at < this.p.length; at += this.width) sum += this.p[at];
    return sum;
  }

  private normalise(): void {
    let sum = 0;
    for (let i = this.first; i <= this.last; i++) sum += this.massOf(i);
    if (!(sum > 0)) return;
    for (let s = 0; s < this.scales.length; s++) {
      const row = this.at(0, s);
      for (let i = this.first; i <= this.last; i++) this.p[row + i] /= sum;
    }
  }

  /** Takes in the cells from `low` to `high`, as far as the route has them, beside those now held. */
  private hold(low: number, high: number): void {
    const isEmpty = this.last < this.first;
    const first = this.clip(isEmpty ? low : Math.min(low, this.first));
    const last = this.clip(isEmpty ? high : Math.max(high, this.last));
    if (first < this.base || last >= this.base + this.width) {
      const width = 2 * (last - first + 1);
      const p = new Float64Array(width * this.scales.length);
      for (let s = 0; s < this.scales.length && !isEmpty; s++) {
        const known = this.p.subarray(this.at(this.first, s), this.at(this.last + 1, s));
        p.set(known, s * width + this.first - first);
      }
      this.p = p;
      this.base = first;
      this.width = width;
      this.scratch = [new Float64Array(width), new Float64Array(width)];
    }
    this.first = first;
    this.last = last;
  }

  private at(cell: number, scale: number): number {
    return scale * this.width + cell - this.base;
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
