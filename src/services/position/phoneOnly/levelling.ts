import { across, add, cross, subtract, times, unit, type Vector, ZERO } from '../../../nav/geo/vector';
import type { ImuSample } from '../../../nav/mapmatch/imu';
import type { ImuSpeedConfig } from './imuSpeedConfig';

/** Away from the ground, as the phone itself tells it. */
export function upFromGravity(gravity: Vector): Vector {
  const up = unit(times(gravity, -1));
  return up === ZERO ? [0, 0, 1] : up;
}

/**
 * Parts gravity from the car's acceleration. A phone's own gravity leans into every long turn and every long
 * push of the engine; an up direction that the gyro carries does not.
 */
export class Levelling {
  private up: Vector | null = null;

  constructor(private readonly config: ImuSpeedConfig) {}

  /** `ofCar`: the acceleration of the car that is known already. Gives up and the acceleration across it. */
  process(
    { gyro, gravity, userAccel }: ImuSample,
    { dtS, valid, stopped, ofCar }: { dtS: number; valid: boolean; stopped: boolean; ofCar: Vector },
  ): { up: Vector; horizontal: Vector } {
    const { vertical, levelTauS, levelStopTauS } = this.config;
    const measured = upFromGravity(gravity);
    if (vertical !== 'gyro') return { up: measured, horizontal: across(userAccel, measured) };

    const force = add(gravity, userAccel);
    if (!this.up || !valid) {
      this.up = measured;
    } else {
      const turned = subtract(this.up, times(cross(gyro, this.up), dtS));
      const felt = unit(subtract(ofCar, force));
      const share = Math.min(1, dtS / (stopped ? levelStopTauS : levelTauS));
      this.up = unit(towards(turned, felt, share));
    }
    return { up: this.up, horizontal: across(force, this.up) };
  }
}

export function towards(from: Vector, to: Vector, share: number): Vector {
  return add(from, times(subtract(to, from), share));
}
