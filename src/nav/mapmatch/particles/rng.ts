import { cos, log } from '../../geo/portableMath';
/** The matcher's only source of chance: mulberry32, so that a drive replays identically from its seed. */
export class Rng {
  private state: number;

  constructor(seed: number) {
    this.state = seed >>> 0;
  }

  /** In [0, 1). */
  uniform(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let t = Math.imul(this.state ^ (this.state >>> 15), this.state | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  }

  /** Standard normal. Always two uniform draws: the spare one of the pair is not kept, so replays stay in step. */
  gauss(): number {
    const radius = Math.sqrt(-2 * log(1 - this.uniform()));
    return radius * cos(2 * Math.PI * this.uniform());
  }

  /** An index below `count`. */
  index(count: number): number {
    return Math.floor(this.uniform() * count);
  }
}
