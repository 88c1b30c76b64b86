import type { DrEkf } from '../ekf';
import type { NavSpeed } from '../inputs';

type Source = NavSpeed['source'];

interface Scale {
  ks: number;
  ksVar: number;
  /** For how long fixes have taught it. */
  taughtM: number;
}

/**
 * Remembers the scale of each source of the car's speed. The standard answer and the car's own network differ by some per cent and
 * take turns: with the scale of the one, readings of the other would lead the dead reckoning away from the car.
 */
export class SpeedScales {
  /** The odometer when the present scale was last in doubt, less what it had been taught before. */
  private fromM = 0;

  constructor(private known: ReadonlyMap<Source, Scale> = new Map()) {}

  taughtM(odometerM: number): number {
    return odometerM - this.fromM;
  }

  /** Another source speaks to the filter from now on. Tells whether it has spoken before. */
  change(ekf: DrEkf, from: Source, to: Source, odometerM: number): boolean {
    const { ks, ksVar } = ekf.params();
    const next = this.known.get(to);
    this.known = new Map(this.known).set(from, { ks, ksVar, taughtM: this.taughtM(odometerM) });
    this.fromM = odometerM - (next?.taughtM ?? 0);
    if (next) ekf.changeSpeedScale(next.ks, next.ksVar);
    else ekf.doubtSpeedScale();
    return next !== undefined;
  }

  /** False fixes may have taught them. */
  forget(odometerM: number): void {
    this.known = new Map();
    this.fromM = odometerM;
  }

  /** For a copy of the filter, which no later fix teaches. */
  copy(): SpeedScales {
    return new SpeedScales(this.known);
  }
}
