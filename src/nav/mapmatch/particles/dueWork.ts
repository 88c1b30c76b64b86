import type { MapMatchConfig } from './mapMatchConfig';

/** What the filter does only now and then, by the odometer. */
export class DueWork {
  /** Since the cloud was last weighed by the roads. */
  hasMoved = false;
  private nextWeighingM = 0;
  private nextTilesM = 0;

  constructor(private readonly config: Pick<MapMatchConfig, 'evalIntervalM' | 'workingSetEveryM'>) {}

  restart(odometerM: number): void {
    this.hasMoved = false;
    this.nextWeighingM = odometerM + this.config.evalIntervalM;
    this.nextTilesM = odometerM;
  }

  moved(): void {
    this.hasMoved = true;
  }

  weighed(): void {
    this.hasMoved = false;
  }

  /** Whether the moving car has come far enough to weigh the cloud; says so once. */
  takeWeighing(odometerM: number): boolean {
    if (odometerM < this.nextWeighingM) return false;
    this.nextWeighingM = odometerM + this.config.evalIntervalM;
    return true;
  }

  needsTiles(odometerM: number): boolean {
    return odometerM >= this.nextTilesM;
  }

  tilesChosen(odometerM: number): void {
    this.nextTilesM = odometerM + this.config.workingSetEveryM;
  }
}
