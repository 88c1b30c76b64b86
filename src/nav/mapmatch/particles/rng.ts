import { cosOfAnyQuarter, logOfFraction } from '../../geo/portableMath';

const RANGE = 4294967296;

/** The matcher's only source of chance: mulberry32, so that a drive replays identically from its seed. */
export class Rng {
  /** One whole number of 32 bits, which a plain field could only hold as a fraction in browsers. */
  private readonly state: Int32Array;
  private normal = Number.NaN;

  constructor(seed: number) {
    this.state = Int32Array.of(seed);
  }

  /** In [0, 1). */
  uniform(): number {
    return this.word() / RANGE;
  }

  /** Standard normal. Always two uniform draws: the spare one of the pair is not kept, so replays stay in step. */
  gauss(): number {
    this.drawNormal();
    return this.normal;
  }

  /** An index below `count`. */
  index(count: number): number {
    return Math.floor(this.uniform() * count);
  }

  /** Leaves the number in a field: the engine puts each result of so long a function on the heap. */
  private drawNormal(): void {
    const radius = Math.sqrt(-2 * logOfFraction(RANGE - this.word()));
    this.normal = radius * cosOfAnyQuarter(2 * Math.PI * this.uniform());
  }

  /** 32 random bits as a whole number. */
  private word(): number {
    const state = (this.state[0] + 0x6d2b79f5) | 0;
    this.state[0] = state;
    let t = Math.imul(state ^ (state >>> 15), state | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    return (t ^ (t >>> 14)) >>> 0;
  }
}
