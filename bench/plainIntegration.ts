import { type LatLon, LocalFrame } from '../src/nav/geo/frame';
import type { NavInput } from '../src/nav/mapmatch/host/navigatorHost';

export interface KnownStart extends LatLon {
  tUs: number;
  headingRad: number;
}

export interface Calibration {
  /** True speed per reported speed. */
  speedScale: number;
  /** What the gyro reads on a straight road, rad/s. */
  gyroBias: number;
}

const UNCALIBRATED: Calibration = { speedScale: 1, gyroBias: 0 };

/**
 * The floor to beat: speed times heading, summed up. Calls `onStep` at every motion sample, and returns where the
 * car ended.
 */
export function integratePlainly(
  inputs: readonly NavInput[],
  start: KnownStart,
  { speedScale, gyroBias }: Calibration = UNCALIBRATED,
  onStep?: (tUs: number, position: LatLon) => void,
): LatLon {
  const frame = new LocalFrame(start);
  let [tUs, e, n, heading, speed] = [start.tUs, 0, 0, start.headingRad, 0];
  for (const input of inputs) {
    if ('obd' in input) speed = input.obd.speedMps * speedScale;
    if (!('imu' in input) || input.tUs <= tUs) continue;
    const { gyro, gravity } = input.imu;
    const down = Math.hypot(...gravity);
    const left = -(gyro[0] * gravity[0] + gyro[1] * gravity[1] + gyro[2] * gravity[2]) / down;
    const dt = (input.tUs - tUs) / 1e6;
    tUs = input.tUs;
    if (speed !== 0) heading -= (left - gyroBias) * dt;
    e += speed * Math.sin(heading) * dt;
    n += speed * Math.cos(heading) * dt;
    onStep?.(tUs, frame.toCoordinate(e, n));
  }
  return frame.toCoordinate(e, n);
}
