import { wrapAngle } from '../../geo/angle';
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

  /**
   * Corrects the filter by what a fix tells, and where it was before as well: the rest of the fix and the next late one are
   * compared with that, and would otherwise correct the same error again.
   */
  correct<Result>(update: (ekf: DrEkf) => Result): Result {
    const { speed } = this.ekf;
    const result = this.correctPlace(update);
    this.history.add({ e: 0, n: 0, psi: 0, speed: this.ekf.speed - speed });
    return result;
  }

  /** The same by a reading of the car's speed, which says nothing of how fast it was before. */
  correctPlace<Result>(update: (ekf: DrEkf) => Result): Result {
    const { ekf } = this;
    const { east, north, psi } = ekf;
    const result = update(ekf);
    this.history.add({ e: ekf.east - east, n: ekf.north - north, psi: wrapAngle(ekf.psi - psi), speed: 0 });
    return result;
  }

  /** Follows the frame's origin, which moved by (dE, dN). */
  shift(dE: number, dN: number): void {
    this.correct(ekf => ekf.shift(dE, dN));
  }

  /** The car is so many seconds ahead of the filter. */
  moveAhead(byS: number): void {
    this.correct(ekf => ekf.moveAhead(byS));
  }

  clone(): TrackedFilter {
    return new TrackedFilter(this.ekf.clone(), this.history.copy());
  }
}
