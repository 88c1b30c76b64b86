import type { Vector } from '../../geo/vector';
import type { NavInput } from './navigatorHost';

/** Time, gyro, gravity, own acceleration. */
const MOTION_COLUMNS = 10;

/**
 * The inputs of a feed on their way to another runtime. Nearly all are motion samples, a hundred a second: one list
 * of numbers is copied several times as fast as so many records.
 */
export interface PackedInputs {
  /** Where a motion sample stands there is a null. */
  inputs: (NavInput | null)[];
  motion: Float64Array;
}

export function packInputs(all: readonly NavInput[]): PackedInputs {
  const inputs = all.map(input => ('imu' in input && input.imu.handled === undefined ? null : input));
  const motion = new Float64Array(MOTION_COLUMNS * inputs.filter(input => input === null).length);
  let at = 0;
  for (const input of all) {
    if (!('imu' in input) || input.imu.handled !== undefined) continue;
    const { tUs, gyro, gravity, userAccel } = input.imu;
    motion[at] = tUs;
    motion.set(gyro, at + 1);
    motion.set(gravity, at + 4);
    motion.set(userAccel, at + 7);
    at += MOTION_COLUMNS;
  }
  return { inputs, motion };
}

export function unpackInputs({ inputs, motion }: PackedInputs): NavInput[] {
  let at = 0;
  const vector = (column: number): Vector => [
    motion[at + column],
    motion[at + column + 1],
    motion[at + column + 2],
  ];
  return inputs.map(input => {
    if (input) return input;
    const tUs = motion[at];
    const imu = { tUs, gyro: vector(1), gravity: vector(4), userAccel: vector(7) };
    at += MOTION_COLUMNS;
    return { tUs, imu };
  });
}
