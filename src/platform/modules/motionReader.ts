import type { MotionReading, Vector } from './motionRows';

const DEGREE = Math.PI / 180;
/** The share of gravity that must lie along the reported tilt, either way, for its sign to be beyond doubt. */
const CLEAR = 0.8;

/**
 * Reads `devicemotion` events. Browsers should give the force that holds the phone up, but some give both
 * accelerations with the opposite sign, which would swap left and right. The tilt that the browser reports beside them
 * tells which it is.
 */
export class MotionReader {
  private force: Vector | null = null;
  private sign: 1 | -1 | null = null;

  get knowsSign(): boolean {
    return this.sign !== null;
  }

  /** Takes a `deviceorientation` event. */
  orient({ beta, gamma }: Pick<DeviceOrientationEvent, 'beta' | 'gamma'>): void {
    if (beta === null || gamma === null || !this.force) return;
    const [pitch, roll] = [beta * DEGREE, gamma * DEGREE];
    const up = [-Math.cos(pitch) * Math.sin(roll), Math.sin(pitch), Math.cos(pitch) * Math.cos(roll)];
    const along = this.force.reduce((sum, part, axis) => sum + part * up[axis], 0);
    if (Math.abs(along) > CLEAR * Math.hypot(...this.force)) this.sign = along > 0 ? 1 : -1;
  }

  /** Null when the phone lacks a sensor: then all values, or those of the gyroscope, are null. */
  read({
    timeStamp,
    rotationRate,
    acceleration: own,
    accelerationIncludingGravity: all,
  }: Pick<
    DeviceMotionEvent,
    'timeStamp' | 'rotationRate' | 'acceleration' | 'accelerationIncludingGravity'
  >): MotionReading | null {
    const { alpha, beta, gamma } = rotationRate ?? {};
    if (alpha == null || beta == null || gamma == null) return null;
    if (all?.x == null || all.y == null || all.z == null) return null;
    if (own?.x == null || own.y == null || own.z == null) return null;
    this.force = [all.x - own.x, all.y - own.y, all.z - own.z];
    // Here gravity points down.
    const down = -(this.sign ?? 1);
    return {
      tUs: Math.round(timeStamp * 1000),
      gyro: [alpha * DEGREE, beta * DEGREE, gamma * DEGREE],
      userAccel: [down * own.x, down * own.y, down * own.z],
      gravity: [down * this.force[0], down * this.force[1], down * this.force[2]],
    };
  }
}
