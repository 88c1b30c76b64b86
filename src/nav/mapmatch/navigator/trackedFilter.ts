import { cos, sin } from '../../geo/portableMath';
import type { DrEkf } from '../ekf';
import { History, type Motion } from './history';

/** A gap is bridged in so many steps at most. More would hardly change the uncertainty after it. */
const MAX_STEPS = 100;

/** A filter and where it was over the last seconds. */
export class TrackedFilter {
  constructor(
    readonly ekf: DrEkf,
    private readonly history = new History(),
  ) {}

  predict(tUs: number, dtS: number, yawRate: number | null, gyroNoise: number): void {
    // Within a long gap errors of speed and heading grow into errors of position. One step would leave that out, and
    // the true fixes after it would be refused.
    const steps = Math.min(Math.ceil(dtS), MAX_STEPS);
    for (let i = 0; i < steps; i++) this.ekf.predict(dtS / steps, yawRate, gyroNoise);
    this.remember(tUs);
  }

  remember(tUs: number): void {
    const { east, north, psi, speed } = this.ekf;
    this.history.push(tUs, east, north, psi, speed);
  }

  /** The filter's state at a time of the last seconds, as it was then. */
  at(tUs: number): Motion {
    const { east: e, north: n, psi, speed } = this.ekf;
    return this.history.at(tUs) ?? { e, n, psi, speed };
  }

  /** Follows the frame's origin, which moved by (dE, dN). */
  shift(dE: number, dN: number): void {
    this.ekf.shift(dE, dN);
    this.history.shift(dE, dN);
  }

  /** The car is so many seconds ahead of the filter. */
  moveAhead(byS: number): void {
    const { psi, speed } = this.ekf;
    this.shift(-byS * speed * sin(psi), -byS * speed * cos(psi));
  }

  clone(): TrackedFilter {
    return new TrackedFilter(this.ekf.clone(), this.history.copy());
  }
}
