import type { LatLon } from '../../nav/geo/frame';
import { haversineM } from '../../nav/geo/geodesy';
import type { TakenFix } from './navigatorInputs';
import type { RawFix, SimulatedOutageInfo } from './shownPosition';

/** A withheld fix can only judge the dot while it is exact and fresh. */
const REFERENCE_MAX_ACCURACY_M = 10;
const REFERENCE_MAX_AGE_MS = 3000;

interface Outage {
  startedAt: number;
  startDistanceM?: number;
  hidden: TakenFix | null;
  maxErrorM: number;
}

/** While a developer withholds the satellites, this measures how far the dot is off. Times are UTC ms. */
export class SimulatedOutageTool {
  private outage: Outage | null = null;
  private truth: (() => LatLon | null) | null = null;

  get on(): boolean {
    return this.outage !== null;
  }

  /** Where the emulated car is, while there is one. */
  setTruth(truth: (() => LatLon | null) | null): void {
    this.truth = truth;
  }

  /** The distance is that of the car's odometer, when it is known. */
  start(startedAt: number, startDistanceM?: number): void {
    this.outage = { startedAt, startDistanceM, hidden: null, maxErrorM: 0 };
  }

  withhold(fix: TakenFix): void {
    if (this.outage) this.outage.hidden = fix;
  }

  info(dot: LatLon, nowMs: number, odometerM?: number): SimulatedOutageInfo | undefined {
    const { outage } = this;
    if (!outage) return undefined;
    const { startedAt, startDistanceM } = outage;
    const info: SimulatedOutageInfo = { startedAt, emulated: this.truth !== null };
    if (odometerM !== undefined && startDistanceM !== undefined) {
      info.distanceM = Math.max(0, odometerM - startDistanceM);
    }
    const gnss = this.reference(outage, nowMs);
    if (!gnss) return info;
    const errorM = haversineM(dot, gnss);
    outage.maxErrorM = Math.max(outage.maxErrorM, errorM);
    return { ...info, gnss, errorM, maxErrorM: outage.maxErrorM };
  }

  /** Ends the outage and sums it up for the trip log, with what was last told of it. */
  stop(nowMs: number, info: SimulatedOutageInfo | undefined): string {
    const seconds = this.outage ? Math.round((nowMs - this.outage.startedAt) / 1000) : 0;
    const parts = [`${seconds} s`];
    if (info?.distanceM !== undefined) parts.push(`${(info.distanceM / 1000).toFixed(2)} km`);
    if (info?.errorM !== undefined) {
      const reference = this.truth ? 'the emulated car' : 'GPS';
      const max = Math.round(info.maxErrorM ?? 0);
      parts.push(`dot ${Math.round(info.errorM)} m from ${reference} (max ${max} m)`);
    }
    this.outage = null;
    return `sim gnss outage off: ${parts.join(', ')}`;
  }

  private reference({ hidden }: Outage, nowMs: number): RawFix | null {
    const car = this.truth?.();
    if (car) return { lat: car.lat, lon: car.lon, accuracyM: 0, timestamp: nowMs };
    const serves =
      hidden?.isSatellite &&
      hidden.raw.accuracyM <= REFERENCE_MAX_ACCURACY_M &&
      nowMs - hidden.raw.timestamp <= REFERENCE_MAX_AGE_MS;
    return serves ? hidden.raw : null;
  }
}
