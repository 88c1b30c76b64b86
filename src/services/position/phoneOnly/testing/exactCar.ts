import { wrap } from '../../../../nav/geo/angle';
import { lengthOf, lineThrough, type Point, placesAlong, type RouteLine } from '../flatRouteLine';
import type { MotionStep } from '../motionStep';

/** Corners are rounded over twice this. */
const CORNER_M = 5;

export interface Pace {
  mps?: number;
  /** What the sensors say of the true speed. */
  reads?: number;
}

/** A car that follows a line, with a gyro that has no error. */
export class ExactCar {
  tUs = 0;
  private readonly line: RouteLine;

  constructor(
    points: readonly Point[],
    public alongM = 0,
  ) {
    this.line = lineThrough(points);
  }

  get at(): Point {
    return this.pointAt(this.alongM);
  }

  /** Hands over the steps of so many metres; by itself drives to the end of the line. */
  drive(
    take: (step: MotionStep) => void,
    lengthM = lengthOf(this.line) - this.alongM,
    { mps = 10, reads = 1 }: Pace = {},
  ): this {
    for (const toM = this.alongM + lengthM; this.alongM < toM; ) {
      const before = this.heading;
      this.alongM += mps / 10;
      this.tUs += 100_000;
      take({
        tUs: this.tUs,
        dtS: 0.1,
        speedMps: mps * reads,
        yawRate: -10 * wrap(this.heading - before),
        valid: true,
        stopped: false,
        moving: true,
      });
    }
    return this;
  }

  private get heading(): number {
    const lastM = lengthOf(this.line);
    const [back, front] = [
      this.pointAt(Math.min(lastM - 1, Math.max(0, this.alongM - CORNER_M))),
      this.pointAt(Math.min(lastM, this.alongM + CORNER_M)),
    ];
    return Math.atan2(front[0] - back[0], front[1] - back[1]);
  }

  private pointAt(alongM: number): Point {
    const { e, n } = placesAlong(this.line, [alongM]);
    return [e[0], n[0]];
  }
}
