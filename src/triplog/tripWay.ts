import { haversineM } from '../nav/geo/geodesy';
import { PID_SPEED } from '../vehicle/obd/pids';
import type { GnssRecord } from '../vehicle/sensors/sensorRecords';
import { isSatelliteRecord } from './satelliteFix';
import { TRIP_EVENTS } from './ulog/codes';
import { readRecords } from './ulog/dataReader';

const FASTEST_CAR_MPS = 70;
/** A car that has said nothing for longer may have stood meanwhile. */
const LONGEST_STEP_S = 3;
/** Satellites may tell another speed than the car by so much, and by so great a share of it, until they are taken for spoofed. */
const OTHER_SPEED_MPS = 5;
const OTHER_SPEED_SHARE = 0.3;

export type WayFix = Pick<GnssRecord, 'timestampUs' | 'latDeg' | 'lonDeg' | 'hAccM' | 'speedMps'>;

/** How far a trip went: between its satellite fixes, and by the car's own speed where those are jammed or spoofed. */
export class TripWay {
  private lastFix: WayFix | null = null;
  /** Up to the last satellite fix. */
  private fixedM = 0;
  /** By the car's own speed since then, and for how long that was known. */
  private byCar = { m: 0, s: 0 };
  private byCarUntilUs = Number.NEGATIVE_INFINITY;
  private lastSpeed = { tUs: Number.NEGATIVE_INFINITY, mps: 0 };

  get distanceM(): number {
    return this.fixedM + this.byCar.m;
  }

  addFix(fix: WayFix): void {
    const { lastFix, lastSpeed } = this;
    this.lastFix = fix;
    if (!isSatelliteRecord(fix)) return;
    const { timestampUs } = fix;
    if (timestampUs - lastSpeed.tUs <= LONGEST_STEP_S * 1e6) this.driveOn(timestampUs, lastSpeed.mps);
    this.fixedM += lastFix && isSatelliteRecord(lastFix) ? this.between(lastFix, fix) : this.byCar.m;
    this.byCar = { m: 0, s: 0 };
  }

  addSpeed(tUs: number, speedMps: number): void {
    // Samples of two sources may come a little out of order.
    if (tUs < this.lastSpeed.tUs || Number.isNaN(speedMps)) return;
    this.lastSpeed = { tUs, mps: Math.abs(speedMps) };
    this.driveOn(tUs, this.lastSpeed.mps);
  }

  private driveOn(tUs: number, mps: number): void {
    const stepS = (tUs - this.byCarUntilUs) / 1e6;
    if (stepS <= 0) return;
    this.byCarUntilUs = tUs;
    if (stepS > LONGEST_STEP_S) return;
    this.byCar.m += mps * stepS;
    this.byCar.s += stepS;
  }

  private between(from: WayFix, to: WayFix): number {
    const { m: carM, s: heardS } = this.byCar;
    const seconds = (to.timestampUs - from.timestampUs) / 1e6;
    const straightM = haversineM(placeOf(from), placeOf(to));
    // A spoofed receiver is somewhere else from one second to the next.
    if (straightM > FASTEST_CAR_MPS * seconds) return carM;
    if (heardS < seconds / 2) return Math.max(straightM, carM);
    const isSpoofed = Math.abs(straightM - carM) > OTHER_SPEED_MPS * seconds + OTHER_SPEED_SHARE * carM;
    // The road between two fixes that lie far apart is longer than the straight line.
    return isSpoofed || seconds > LONGEST_STEP_S ? carM : straightM;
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
