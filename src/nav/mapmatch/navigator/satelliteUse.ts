/** What the filter made of the latest satellite fixes. */
export class SatelliteUse {
  acceptedUs = Number.NEGATIVE_INFINITY;
  /** Of the last fix used. Many fixes are no surer than one: they share the same reflections and clouds. */
  sigmaM = 0;
  private refusedInRow = 0;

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

  /** Another filter judges from now on. */
  restart(): void {
    this.refusedInRow = 0;
  }
}
