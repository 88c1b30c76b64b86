import { wrapAngle } from '../../geo/angle';
import type { IntegrityConfig } from './config';

/** Which way a fix and the phone faced at one time. */
export interface Facing {
  tUs: number;
  /** The course of the fix. */
  courseRad: number;
  /** How the phone faces, clockwise from a direction that nobody knows. */
  phoneRad: number;
  /** For how long nobody knew how the phone turned. */
  unknownTurnS: number;
  segment: number;
}

/**
 * Compares how the fixes turn with how the phone turns: all that a phone can say of them in a car that tells nothing. A
 * receiver's course is late in a bend, so both are read on the straights before and after it.
 */
export class TurnTest {
  private passed = 0;
  private last: Facing | null = null;
  private straight: Facing | null = null;

  constructor(private readonly config: IntegrityConfig) {}

  /** Enough bends in a row were the phone's own. Fixes that stand have none, and those before them prove nothing. */
  proves(segment: number): boolean {
    return this.last?.segment === segment && this.passed >= this.config.turnsToProve;
  }

  note(now: Facing): void {
    const { last, straight: from } = this;
    this.last = now;
    if (last?.segment !== now.segment) {
      this.passed = 0;
      this.straight = null;
      return;
    }
    const { straightRad, turnRad, turnMissRad, turnWindowUs } = this.config;
    if (Math.abs(wrapAngle(now.phoneRad - last.phoneRad)) > straightRad) return;
    if (!from || now.unknownTurnS > from.unknownTurnS || now.tUs - from.tUs > turnWindowUs) {
      this.straight = now;
      return;
    }
    const phoneRad = wrapAngle(now.phoneRad - from.phoneRad);
    const fixesRad = wrapAngle(now.courseRad - from.courseRad);
    if (Math.max(Math.abs(phoneRad), Math.abs(fixesRad)) < turnRad) return;
    this.passed = Math.abs(wrapAngle(phoneRad - fixesRad)) <= turnMissRad ? this.passed + 1 : 0;
    this.straight = now;
  }
}
