import type { LatLon } from '../../../nav/geo/frame';
import { haversineM } from '../../../nav/geo/geodesy';
import type { ShownPosition } from '../../position/shownPosition';
import { LONGEST_GAP_S } from '../routeGuidance/guidanceSettings';
import type { RoutePlan } from '../routePlan';

/** The trip so far, whatever plans it was driven by. */
export class TripTally {
  drivenM = 0;
  private last: { at: LatLon; tMs: number } | null = null;

  constructor(
    readonly startedAt: number,
    /** What the driver set out for, so that it can be compared with what became of it. */
    public planned: Pick<RoutePlan, 'durationS' | 'lengthM'>,
  ) {}

  /** The driver leaves the plan for another way of their own choice. */
  choseWay({ durationS, lengthM }: RoutePlan): void {
    this.planned = { durationS, lengthM };
  }

  drove({ lat, lon, timestamp: tMs, speedMps }: ShownPosition): void {
    const { last } = this;
    const at = { lat, lon };
    const gapS = last ? Math.max(0, (tMs - last.tMs) / 1000) : 0;
    const isMeasured = speedMps !== undefined && gapS <= LONGEST_GAP_S;
    if (last) this.drivenM += isMeasured ? speedMps * gapS : haversineM(last.at, at);
    this.last = { at, tMs };
  }
}
