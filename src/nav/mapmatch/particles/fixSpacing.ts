/*
 * Coarse fixes and the others each have their own odometer mark, so neither kind holds back the
 * other.
 */
import type { MapMatchConfig } from './mapMatchConfig';

/** Fixes close together share their errors, so only one of them counts. */
export class FixSpacing {
  /**
   * Infinitely far back, so the first fix after a start is never too soon.
   */
  private satelliteM = Number.NEGATIVE_INFINITY;
  private coarseM = Number.NEGATIVE_INFINITY;

  constructor(private readonly config: MapMatchConfig) {}

  /**
   * Moves no mark: until `counted` is called, later fixes are measured from the old one.
   */
  isTooSoon(coarse: boolean, odometerM: number): boolean {
    const { coarseSpacingM, fixSpacingM } = this.config;
    return coarse ? odometerM - this.coarseM < coarseSpacingM : odometerM - this.satelliteM < fixSpacingM;
  }

  counted(coarse: boolean, odometerM: number): void {
    if (coarse) this.coarseM = odometerM;
    else this.satelliteM = odometerM;
  }

  restart(): void {
    this.satelliteM = Number.NEGATIVE_INFINITY;
    this.coarseM = Number.NEGATIVE_INFINITY;
  }
}
