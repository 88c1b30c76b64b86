import { NO_GEAR_MIN_MPS, WHEEL_LAG_US } from '../../../nav/mapmatch/wheelYaw';
import type { FourWheels } from '../profiles/carProfile';
import { CAN_SPEED_PERIOD_US } from '../speed/canSpeedAverager';

export const WHEEL_ORDER = {
  /** Slower than this the car may be reversing, which turns left into right. */
  minSpeedMps: NO_GEAR_MIN_MPS,
  /** Samples that make one stretch. */
  stretchSamples: 50,
  /** Two minutes of driving. */
  minStretches: 24,
  /** The car must turn so far to each side: tyres of unequal size look like a steady turn to one. */
  minTurnRad: Math.PI / 2,
  /** How many times its own error a field's side, and its axle, must be away from the middle. */
  sideT: 10,
  axleT: 5,
  /** Cars are built within these. */
  trackM: [1.2, 2.1],
  wheelbaseM: [1.8, 4],
};

export type WheelOrderConfig = typeof WHEEL_ORDER;

/**
 * All that is learnt, summed over stretches of driving. A stretch is described by the angle turned, a turn term (the
 * sum of yaw rate squared over speed) and the distance driven, in this order.
 */
export interface WheelOrderSums {
  /** Stretches. */
  n: number;
  /** Products of the three with each other, row by row. */
  xx: number[];
  /** By field, the products of the three with how much further than the mean it rolled. */
  xd: number[][];
  /** By field, the squares of that distance. */
  dd: number[];
  leftRad: number;
  rightRad: number;
}

export type WheelOrderVerdict =
  /** The fields of the front left, front right, rear left and rear right wheel; `trackM` is the rear one. */
  | { order: FourWheels<number>; trackM: number; frontTrackM: number; wheelbaseM: number }
  | { order: null; reason: string };

interface Stretch {
  samples: number;
  x: [turnRad: number, turnTerm: number, distanceM: number];
  /** By field, metres further than the mean. */
  d: number[];
}

/** Where a field's wheel sits, with how certain that is. */
interface Place {
  /** Metres right of the middle. */
  side: number;
  sideT: number;
  /** Positive at the front: a quarter of the wheelbase squared. */
  axle: number;
  axleT: number;
}

const GYRO_HALF_WINDOW_US = 50_000;
const GYRO_KEPT_US = 3_000_000;
const MAX_WAITING = GYRO_KEPT_US / CAN_SPEED_PERIOD_US;
const SAMPLE_S = CAN_SPEED_PERIOD_US / 1_000_000;
const SINGULAR = 1e-12;

/**
 * Learns which of four speed fields is which wheel from how they differ in turns. The outer wheels roll further than
 * the inner ones by their distance from the middle, and the front wheels, on their wider arc, further than the rear.
 */
export class WheelOrderFinder {
  private readonly config: WheelOrderConfig;
  private readonly total: WheelOrderSums;
  private stretch = newStretch();
  /** Turn rates to the left; not a number while the phone was handled. */
  private readonly gyro: { tUs: number; radps: number }[] = [];
  /** Wheel samples whose gyro readings are still on their way. */
  private readonly waiting: { tUs: number; speeds: readonly number[] }[] = [];

  /** `sums`: what earlier drives taught. */
  constructor(sums: WheelOrderSums | null = null, config: Partial<WheelOrderConfig> = {}) {
    this.config = { ...WHEEL_ORDER, ...config };
    this.total = sums ? copyOf(sums) : noSums();
  }

  get stretches(): number {
    return this.total.n;
  }

  get sums(): WheelOrderSums {
    return copyOf(this.total);
  }

  /** The phone's turn rate in rad/s, positive to the left; null while the phone is handled. */
  addGyro(tUs: number, radps: number | null): void {
    this.gyro.push({ tUs, radps: radps ?? Number.NaN });
    while (tUs - this.gyro[0].tUs > GYRO_KEPT_US) this.gyro.shift();
    this.takeWaiting();
  }

  /** The speeds of the four fields in m/s, averaged over 100 ms. */
  addFields(tUs: number, speeds: readonly number[]): void {
    this.waiting.push({ tUs, speeds });
    this.takeWaiting();
  }

  /** Null: not decided yet. */
  verdict(): WheelOrderVerdict | null {
    const { minStretches, minTurnRad, sideT, axleT, trackM: tracks, wheelbaseM: wheelbases } = this.config;
    const { n, leftRad, rightRad } = this.total;
    if (n < minStretches || leftRad < minTurnRad || rightRad < minTurnRad) return null;
    const places = placesOf(this.total);
    if (!places?.every(place => Math.abs(place.sideT) >= sideT)) return null;
    if (places.filter(({ side }) => side > 0).length !== 2) return refuse('not two wheels a side');
    if (!places.every(place => Math.abs(place.axleT) >= axleT)) return null;

    const fieldAt = (front: boolean, right: boolean) =>
      places.findIndex(({ axle, side }) => axle > 0 === front && side > 0 === right);
    const order: FourWheels<number> = [
      fieldAt(true, false),
      fieldAt(true, true),
      fieldAt(false, false),
      fieldAt(false, true),
    ];
    if (order.includes(-1)) return refuse('not two wheels an axle');
    const [fl, fr, rl, rr] = order.map(field => places[field]);
    const trackM = rr.side - rl.side;
    const frontTrackM = fr.side - fl.side;
    const wheelbaseM = Math.sqrt(Math.max(0, fl.axle + fr.axle - rl.axle - rr.axle));
    if (within(trackM, tracks) && within(frontTrackM, tracks) && within(wheelbaseM, wheelbases)) {
      return { order, trackM, frontTrackM, wheelbaseM };
    }
    const shape = `tracks ${frontTrackM.toFixed(2)}/${trackM.toFixed(2)} m, wheelbase ${wheelbaseM.toFixed(2)} m`;
    return refuse(`no car's shape (${shape})`);
  }

  private takeWaiting(): void {
    const { waiting, gyro } = this;
    while (waiting.length > 0) {
      const gyroUs = waiting[0].tUs - WHEEL_LAG_US;
      const isCovered = gyro.length > 0 && gyro.at(-1)!.tUs >= gyroUs + GYRO_HALF_WINDOW_US;
      if (!isCovered && waiting.length <= MAX_WAITING) return;
      const { speeds } = waiting.shift()!;
      if (isCovered) this.take(speeds, this.yawAt(gyroUs));
    }
  }

  /** Not a number without readings, or when one of them is none. */
  private yawAt(tUs: number): number {
    let sum = 0;
    let count = 0;
    for (let i = this.gyro.length - 1; i >= 0; i--) {
      const awayUs = this.gyro[i].tUs - tUs;
      if (awayUs < -GYRO_HALF_WINDOW_US) break;
      if (awayUs > GYRO_HALF_WINDOW_US) continue;
      sum += this.gyro[i].radps;
      count++;
    }
    return sum / count;
  }

  private take(speeds: readonly number[], yawRadps: number): void {
    const meanMps = speeds.reduce((sum, speed) => sum + speed, 0) / speeds.length;
    if (Number.isNaN(yawRadps) || meanMps < this.config.minSpeedMps) return;
    const { stretch } = this;
    stretch.samples++;
    stretch.x[0] += yawRadps * SAMPLE_S;
    stretch.x[1] += (yawRadps ** 2 / meanMps) * SAMPLE_S;
    stretch.x[2] += meanMps * SAMPLE_S;
    speeds.forEach((speed, i) => {
      stretch.d[i] += (speed - meanMps) * SAMPLE_S;
    });
    if (stretch.samples < this.config.stretchSamples) return;
    addStretch(this.total, stretch);
    this.stretch = newStretch();
  }
}

function newStretch(): Stretch {
  return { samples: 0, x: [0, 0, 0], d: [0, 0, 0, 0] };
}

function noSums(): WheelOrderSums {
  return {
    n: 0,
    xx: new Array(9).fill(0),
    xd: [0, 1, 2, 3].map(() => [0, 0, 0]),
    dd: [0, 0, 0, 0],
    leftRad: 0,
    rightRad: 0,
  };
}

function copyOf({ xx, xd, dd, ...rest }: WheelOrderSums): WheelOrderSums {
  return { ...rest, xx: [...xx], xd: xd.map(row => [...row]), dd: [...dd] };
}

function addStretch(sums: WheelOrderSums, { x, d }: Stretch): void {
  sums.n++;
  for (let row = 0; row < 3; row++) {
    for (let column = 0; column < 3; column++) sums.xx[3 * row + column] += x[row] * x[column];
  }
  d.forEach((further, field) => {
    for (let i = 0; i < 3; i++) sums.xd[field][i] += x[i] * further;
    sums.dd[field] += further * further;
  });
  const [turnRad] = x;
  if (turnRad > 0) sums.leftRad += turnRad;
  else sums.rightRad -= turnRad;
}

/**
 * Fits each field's extra distance to the three figures of the stretches. The one that goes with the distance driven
 * is the field's own scale, so unequal tyres do not disturb the other two.
 */
function placesOf({ n, xx, xd, dd }: WheelOrderSums): Place[] | null {
  const inverse = n >= 4 ? invert(xx) : null;
  if (!inverse) return null;
  return xd.map((products, field) => {
    const fit = [0, 1, 2].map(row => dot(inverse.slice(3 * row, 3 * row + 3), products));
    const variance = Math.max(0, dd[field] - dot(fit, products)) / (n - 3);
    const [side, axle] = fit;
    return {
      side,
      sideT: side / Math.sqrt(variance * inverse[0]),
      axle,
      axleT: axle / Math.sqrt(variance * inverse[4]),
    };
  });
}

/** The inverse of a symmetric 3 × 3 matrix; null when it has none. */
function invert([a, b, c, , e, f, , , i]: number[]): number[] | null {
  const first = [e * i - f * f, c * f - b * i, b * f - c * e];
  const determinant = dot([a, b, c], first);
  const size = Math.abs(a * e * i) || 1;
  if (!Number.isFinite(determinant) || Math.abs(determinant) < SINGULAR * size) return null;
  const rest = [a * i - c * c, b * c - a * f, a * e - b * b];
  return [first[0], first[1], first[2], first[1], rest[0], rest[1], first[2], rest[1], rest[2]].map(
    cofactor => cofactor / determinant,
  );
}

function dot(a: number[], b: number[]): number {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

function within(value: number, [min, max]: number[]): boolean {
  return value >= min && value <= max;
}

function refuse(reason: string): WheelOrderVerdict {
  return { order: null, reason };
}
