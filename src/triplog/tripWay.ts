import { haversineM } from '../nav/geo/geodesy';
import { PID_SPEED } from '../vehicle/obd/pids';
import type { GnssRecord } from '../vehicle/sensors/sensorRecords';
import { isSatelliteRecord } from './satelliteFix';
import { TRIP_EVENTS } from './ulog/codes';
import { readRecords } from './ulog/dataReader';

const FASTEST_CAR_MPS = 70;
/** A car that has said nothing for longer may have stood meanwhile. */
const LONGEST_STEP_S = 3;

export type WayFix = Pick<GnssRecord, 'timestampUs' | 'latDeg' | 'lonDeg' | 'hAccM' | 'speedMps'>;

/** How far a trip went: between its satellite fixes, or by the car's own speed when there was not a single one. */
export class TripWay {
  private lastFix: WayFix | null = null;
  private isSeen = false;
  private betweenFixesM = 0;
  private lastSpeedUs = Number.NEGATIVE_INFINITY;
  private byCarM = 0;

  get distanceM(): number {
    return this.isSeen ? this.betweenFixesM : this.byCarM;
  }

  addFix(fix: WayFix): void {
    const { lastFix } = this;
    this.lastFix = fix;
    if (!isSatelliteRecord(fix)) return;
    this.isSeen = true;
    if (!lastFix || !isSatelliteRecord(lastFix)) return;
    const stepM = haversineM(placeOf(lastFix), placeOf(fix));
    // A spoofed receiver is somewhere else from one second to the next.
    if (stepM > FASTEST_CAR_MPS * ((fix.timestampUs - lastFix.timestampUs) / 1e6)) return;
    this.betweenFixesM += stepM;
  }

  addSpeed(tUs: number, speedMps: number): void {
    const stepS = (tUs - this.lastSpeedUs) / 1e6;
    // Samples of two sources may come a little out of order.
    if (!(stepS > 0) || Number.isNaN(speedMps)) return;
    this.lastSpeedUs = tUs;
    if (stepS <= LONGEST_STEP_S) this.byCarM += Math.abs(speedMps) * stepS;
  }
}

/** The way of a trip whose recording was cut off, from its file. */
export async function distanceInFile(blocks: AsyncIterable<Uint8Array>): Promise<number> {
  let way = new TripWay();
  await readRecords(blocks, {
    trip_event: {
      fields: ['event'],
      // What lies before was driven before the trip.
      visit: event => {
        if (event === TRIP_EVENTS.start) way = new TripWay();
      },
    },
    gnss: {
      fields: ['timestamp', 'lat_deg', 'lon_deg', 'h_acc_m', 'speed_mps'],
      visit: (timestampUs, latDeg, lonDeg, hAccM, speedMps) =>
        way.addFix({ timestampUs, latDeg, lonDeg, hAccM, speedMps }),
    },
    obd_pid: {
      fields: ['timestamp', 'pid', 'value'],
      visit: (tUs, pid, value) => pid === PID_SPEED && way.addSpeed(tUs, value),
    },
    // The speed from the CAN bus stands in the file only as the dot's.
    nav_estimate: {
      fields: ['timestamp', 'speed_mps'],
      visit: (tUs, speedMps) => way.addSpeed(tUs, speedMps),
    },
  });
  return way.distanceM;
}

function placeOf({ latDeg, lonDeg }: WayFix) {
  return { lat: latDeg, lon: lonDeg };
}
