import type { Vector } from '../../../nav/geo/vector';

/** How the phone sits in its mount, as learnt from turns. Kept per car, so that the next drive starts with it. */
export interface PhoneMount {
  /** Unit vectors in the phone's axes. */
  up: Vector;
  left: Vector;
  /** How well the turns agreed, 0 to 1. */
  agreement: number;
  /** Time spent in turns. */
  turnS: number;
  /** Weight that a second of turning had on average. */
  absPerS: number;
}
