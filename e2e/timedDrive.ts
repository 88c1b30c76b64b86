import { RouteDrive } from '../src/devtools/drive/routeDrive';
import { deg } from '../src/nav/geo/angle';
import type { LatLon } from '../src/nav/geo/frame';
import type { TimedDrive } from './emulatedPhone';

const STEP_MS = 500;

/** A car that drives along the line from that time on, and stands at its end. */
export function timedDrive(line: readonly LatLon[], startMs: number): TimedDrive {
  const car = new RouteDrive(line);
  const moments: TimedDrive['moments'] = [];
  let { headingRad } = car.point();
  for (;;) {
    const { lat, lon, speedMps, arrived } = car.point();
    moments.push({ lat, lon, speedMps, headingRad });
    if (arrived) return { startMs, stepMs: STEP_MS, moments };
    // Turn rates are positive to the left.
    headingRad -= (car.yawRate() * STEP_MS) / 1000;
    car.step(STEP_MS / 1000);
  }
}

/** The address at which the next emulated car drives so. */
export function vehicleAddress({ startMs, stepMs, moments }: TimedDrive): string {
  const profile = (value: (moment: TimedDrive['moments'][number]) => number) =>
    moments.map((moment, i) => `${(i * stepMs) / 1000}:${Number(value(moment).toFixed(1))}`).join();
  return `/vehicle?${new URLSearchParams({
    emulators: '1',
    cycle: profile(({ speedMps }) => speedMps * 3.6),
    turn: profile(({ headingRad }) => deg(headingRad)),
    at: String(startMs),
  })}`;
}
