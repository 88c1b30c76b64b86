import { add, cross, dot, subtract, times, unit, type Vector } from '../../geo/vector';
import type { ImuSample } from '../imu';
import type { Rng } from '../particles/rng';
import { RATE_HZ, type TrueMotion } from './motion';

const GRAVITY_MS2 = 9.81;

/** What a phone's motion sensors get wrong, as measured in good mid-range phones. */
export const DEFAULT_PHONE = {
  /** Gyro bias left after the system's own calibration, rad/s, one sigma per axis. */
  gyroBiasSigma: 0.0006,
  /** Its drift with the phone's temperature, rad/s per √s. */
  gyroBiasWalk: 0.00001,
  /** What a poor gyro reads on top of it while the phone rests, about each axis of the car; rad/s. */
  gyroOffset: 0,
  gyroScaleSigma: 0.004,
  /** Share by which this phone's gyro reads too low on top of that. */
  gyroReadsLow: 0,
  /** White noise of one sample, rad/s: the sensor's own, and on top the shaking of a moving car. */
  gyroNoise: 0.002,
  roadGyroNoise: 0.012,
  /** Noise of the accelerometer, m/s². */
  accelNoise: 0.03,
  roadAccelNoise: 0.5,
  /** What the engine adds while the car stands, m/s², and when it doesn't run. */
  engineAccelNoise: 0,
  engineOff: [] as readonly Pause[],
  /** When the driver takes the phone from its mount, turns it, and puts it back another way; s. */
  pickedUpS: [] as readonly number[],
  /** How far a pocket or a hand sways it to each side all the while. */
  swayRad: 0,
  /** When it turns round in its mount. */
  slides: [] as readonly Slide[],
  /** When no samples come, as while another app is in front. */
  pauses: [] as readonly Pause[],
};

interface Slide {
  fromS: number;
  /** Turn to the left. */
  turnRad: number;
  withinS: number;
  /** About its own long side, which leans back, and not upright all the while. */
  leaning?: boolean;
}

interface Pause {
  fromS: number;
  forS: number;
}

const isDuring = (pauses: readonly Pause[], atS: number) =>
  pauses.some(({ fromS, forS }) => atS >= fromS && atS < fromS + forS);

export type PhoneOptions = typeof DEFAULT_PHONE;

/** Rows of a rotation matrix from the car's axes (forward, left, up) to the phone's. */
type Rotation = readonly [Vector, Vector, Vector];

/** A hand turns the phone for a while, then holds it. */
const TURNING_S = 2.5;
const TURN_RADS = 1.2;
const HELD_S = 4;
const TREMOR_RADS = 0.25;

/** A phone that nothing holds fast sways about each axis in several rhythms at once, rad/s. */
const SWAY_RADS = [0.4, 0.9, 2.1];

/** The phone's motion samples over a drive. */
export function phoneSamples(motion: TrueMotion, options: PhoneOptions, random: Rng): ImuSample[] {
  const noise = (sigma: number): Vector => [
    sigma * random.gauss(),
    sigma * random.gauss(),
    sigma * random.gauss(),
  ];
  let bias = noise(options.gyroBiasSigma);
  const scale = 1 - options.gyroReadsLow + options.gyroScaleSigma * random.gauss();
  let mount = randomMount(random);
  bias = add(bias, apply(mount, [options.gyroOffset, options.gyroOffset, options.gyroOffset]));
  const samples: ImuSample[] = [];
  const hands = options.pickedUpS.map(fromS => ({ fromS, axis: unit(noise(1)) }));
  const sways = options.swayRad > 0 ? SWAY_RADS.map(rads => ({ rads, phase: noise(3) })) : [];

  for (let i = 1; i < motion.e.length; i++) {
    const speed = motion.speedMps[i];
    const left = -(motion.headingRad[i] - motion.headingRad[i - 1]) * RATE_HZ;
    const forwardMS2 = (speed - motion.speedMps[i - 1]) * RATE_HZ;
    const shaking = Math.min(1, Math.abs(speed) / 8);

    const atS = i / RATE_HZ;
    const hand = hands.find(({ fromS }) => atS >= fromS && atS < fromS + TURNING_S + HELD_S);
    let ofHand: Vector = [0, 0, 0];
    if (hand) {
      ofHand = add(noise(TREMOR_RADS), times(hand.axis, atS < hand.fromS + TURNING_S ? TURN_RADS : 0));
    }
    const slide = options.slides.find(({ fromS, withinS }) => atS >= fromS && atS < fromS + withinS);
    if (slide) {
      const rads = slide.turnRad / slide.withinS;
      ofHand = add(ofHand, slide.leaning ? [0, rads, 0] : apply(mount, [0, 0, rads]));
    }
    for (const { rads, phase } of sways) {
      const swaying = (phaseRad: number) =>
        (options.swayRad / sways.length) * rads * Math.cos(rads * atS + phaseRad);
      ofHand = add(ofHand, [swaying(phase[0]), swaying(phase[1]), swaying(phase[2])]);
    }
    if (hand || slide || sways.length > 0) mount = turned(mount, times(ofHand, 1 / RATE_HZ));

    bias = add(bias, noise(options.gyroBiasWalk / Math.sqrt(RATE_HZ)));
    const ofCar = apply(mount, [0, 0, left]);
    const ofRoad = noise(options.gyroNoise + shaking * options.roadGyroNoise);
    const isIdling = speed === 0 && options.engineAccelNoise > 0 && !isDuring(options.engineOff, atS);
    const ofEngine = isIdling ? options.engineAccelNoise : 0;
    const accel = noise(options.accelNoise + ofEngine + shaking * options.roadAccelNoise);
    if (isDuring(options.pauses, atS)) continue;
    samples.push({
      tUs: motion.startUs + i * (1e6 / RATE_HZ),
      gyro: add(add(times(add(ofCar, ofHand), scale), bias), ofRoad),
      gravity: apply(mount, [0, 0, -GRAVITY_MS2]),
      userAccel: subtract(accel, apply(mount, [forwardMS2, speed * left, 0])),
    });
  }
  return samples;
}

/** Upright on the dashboard, leaning back, not quite square to the road. */
function randomMount(random: Rng): Rotation {
  const lean = 0.3 + 0.6 * random.uniform();
  const aside = 0.5 * (random.uniform() - 0.5);
  const upright: Rotation = [
    [0, -1, 0],
    [0, 0, 1],
    [-1, 0, 0],
  ];
  return turned(turned(upright, [lean, 0, 0]), [0, 0, aside]);
}

/** The mount after the phone turned by a small or large angle about an axis of its own. */
function turned(mount: Rotation, by: Vector): Rotation {
  const angle = Math.hypot(...by);
  const axis = times(by, 1 / angle);
  const column = (k: number): Vector => [mount[0][k], mount[1][k], mount[2][k]];
  const columns = [0, 1, 2].map(k => rotated(column(k), axis, -angle));
  const row = (k: number): Vector => [columns[0][k], columns[1][k], columns[2][k]];
  return [row(0), row(1), row(2)];
}

function rotated(v: Vector, axis: Vector, angle: number): Vector {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const along = dot(v, axis) * (1 - cos);
  return add(add(times(v, cos), times(cross(axis, v), sin)), times(axis, along));
}

function apply(rows: Rotation, v: Vector): Vector {
  return [dot(rows[0], v), dot(rows[1], v), dot(rows[2], v)];
}
