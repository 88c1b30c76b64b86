import { cos, sin } from '../../geo/portableMath';
import type { OdometryChunk } from '../odometry';
import type { Particles } from './particles';
import { reachM } from './reach';

/**
 * Where else the car may be: the cloud as it was when that was last unsure. Each place drives on as the car does, whatever
 * roads lie there, so a place that faces another way also gets ever farther from the dot.
 */
export class OtherPlaces {
  readonly size: number;
  readonly w: Float64Array;
  readonly e: Float64Array;
  readonly n: Float64Array;
  private readonly sin: Float64Array;
  private readonly cos: Float64Array;
  private turnRad = 0;

  constructor({ size, w, e, n, psi }: Particles) {
    this.size = size;
    this.w = w.slice();
    this.e = e.slice();
    this.n = n.slice();
    this.sin = Float64Array.from(psi, sin);
    this.cos = Float64Array.from(psi, cos);
  }

  drive({ dsM, dpsiRad, reverse }: Pick<OdometryChunk, 'dsM' | 'dpsiRad' | 'reverse'>): void {
    const middle = this.turnRad + dpsiRad / 2;
    const stepM = reverse ? -dsM : dsM;
    const aheadM = stepM * cos(middle);
    const asideM = stepM * sin(middle);
    for (let i = 0; i < this.size; i++) {
      this.e[i] += aheadM * this.sin[i] + asideM * this.cos[i];
      this.n[i] += aheadM * this.cos[i] - asideM * this.sin[i];
    }
    this.turnRad += dpsiRad;
  }

  /** Follows the frame's origin, which moved by so much. */
  shift(eastM: number, northM: number): void {
    for (let i = 0; i < this.size; i++) {
      this.e[i] -= eastM;
      this.n[i] -= northM;
    }
  }

  /** Two of three lie so near to a place. */
  reachM(east: number, north: number): number {
    return reachM(this, east, north);
  }
}
