import { log } from '../../geo/portableMath';
/** Into [−π, π). */
export function wrap(angle: number): number {
  return angle - 2 * Math.PI * Math.floor((angle + Math.PI) / (2 * Math.PI));
}

/** Circular standard deviation of headings whose unit vectors, weighted, average to the length `resultant`. */
export function circularSpread(resultant: number): number {
  return Math.sqrt(-2 * log(Math.max(Math.min(1, resultant), 1e-12)));
}
