import { atan2, cos, log, sin } from './portableMath';

export const RAD_PER_DEG = Math.PI / 180;

export const rad = (degrees: number) => (degrees * Math.PI) / 180;

export const deg = (radians: number) => (radians * 180) / Math.PI;

const FULL_TURN = 2 * Math.PI;

/** The same direction between −π and π. */
export function wrapAngle(angle: number): number {
  return Math.abs(angle) <= Math.PI ? angle : atan2(sin(angle), cos(angle));
}

/** As `wrapAngle`, but in [−π, π): a direction due south has one number, never two. */
export function wrap(angle: number): number {
  // Most angles are in range already. Nearer to ±π the sum below may round, so there only it can tell.
  if (angle > -3.14 && angle < 3.14) return angle;
  return angle - 2 * Math.PI * Math.floor((angle + Math.PI) / (2 * Math.PI));
}

/** How far two directions are apart, from 0 to π. */
export function angleBetween(a: number, b: number): number {
  return Math.abs(wrapAngle(a - b));
}

/** The same direction in [0, 2π), as a compass shows it. */
export function compassAngle(angle: number): number {
  const turned = angle - FULL_TURN * Math.floor(angle / FULL_TURN);
  return turned < FULL_TURN ? turned : 0; // a hair below north rounds up to a full turn
}

/** Circular standard deviation of headings whose unit vectors, weighted, average to the length `resultant`. */
export function circularSpread(resultant: number): number {
  return Math.sqrt(-2 * log(Math.max(Math.min(1, resultant), 1e-12)));
}
