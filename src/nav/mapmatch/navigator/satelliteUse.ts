import { hypot } from '../../geo/portableMath';

/** A step aside and one back differ by no more: the errors of the fixes at both ends. */
const SAME_STEP_M = 15;

/** How far fixes lie from the filter that gives in to them, and when. */
export interface Aside {
  tUs: number;
  e: number;
  n: number;
}

/** What the filter made of the latest satellite fixes. */
export class SatelliteUse {
  acceptedUs = Number.NEGATIVE_INFINITY;
  /** Of the last fix used. Many fixes are no surer than one: they share the same reflections and clouds. */
  sigmaM = 0;
  private refusedInRow = 0;
  /** How the filter moved when it last gave in to refused fixes. */
  private gaveIn: Aside | null = null;

  /** A filter began by the fix. */
  started(tUs: number): void {
    this.acceptedUs = tUs;
  }

  accepted(tUs: number, sigmaM: number): void {
    this.refusedInRow = 0;
    this.acceptedUs = tUs;
    this.sigmaM = sigmaM;
  }

  /** Tells how many were refused in a row. */
  refused(): number {
    this.refusedInRow += 1;
    return this.refusedInRow;
  }

  /** Whether several were refused in a row. */
  get insist(): boolean {
    return this.refusedInRow > 1;
  }

  /** The filter gives in to fixes that lie so far from it. */
  giveIn(aside: Aside): void {
    this.gaveIn = aside;
  }

  /**
   * Whether a fix so far from the filter undoes that: a house had reflected the ones before, and the car has passed it. Tells since
   * when; null if it doesn't.
   */
  undoneSinceUs(e: number, n: number): number | null {
    const { gaveIn } = this;
    if (!gaveIn || hypot(gaveIn.e + e, gaveIn.n + n) > SAME_STEP_M) return null;
    this.gaveIn = null;
    return gaveIn.tUs;
  }

  /** Another filter judges from now on. */
  restart(): void {
    this.refusedInRow = 0;
  }
}
