import { wrapAngle } from '../../geo/angle';
import { cos, sin } from '../../geo/portableMath';
import { History } from './history';
import type { Step } from './step';

/** Share of the difference that the gyro's bias takes over each time. */
const BIAS_GAIN = 0.3;

/** A place with a heading, on the relative track or in the frame. */
export interface Pose {
  e: number;
  n: number;
  psi: number;
}

/** Dead reckoning from an arbitrary place and heading, which runs whether or not the true ones are known. */
export class RelativeTrack implements Pose {
  e = 0;
  n = 0;
  psi = 0;
  /** Of the gyro, learnt while there is no filter to learn it. */
  bias = 0;
  /** Of the car's speed or turn something is unknown. */
  isBroken = true;
  /** Counts the breaks: how places on either side of one lie to each other nobody knows. */
  epoch = 0;
  private readonly history = new History();

  move({ tUs, dtS, speedMps, speedKnown, yawRate, standing }: Step): void {
    const turnRate = standing || yawRate === null ? 0 : yawRate - this.bias;
    this.psi = wrapAngle(this.psi - turnRate * dtS);
    this.e += speedMps * sin(this.psi) * dtS;
    this.n += speedMps * cos(this.psi) * dtS;
    this.history.push(tUs, this.e, this.n, this.psi, speedMps);
    const isBroken = !speedKnown || (yawRate === null && !standing);
    if (isBroken && !this.isBroken) this.epoch += 1;
    this.isBroken = isBroken;
  }

  /** The pose at a time of the last seconds. */
  at(tUs: number): Pose {
    return this.history.at(tUs) ?? this;
  }

  /** From now on the yaw rate reads 0 at rest; the way so far is bent by what it read before. */
  changeGyro(): void {
    this.bias = 0;
    this.epoch += 1;
  }

  /** What the gyro shows of a standing car is its bias. */
  learnBias(yawRate: number): void {
    this.bias += BIAS_GAIN * (yawRate - this.bias);
  }
}
