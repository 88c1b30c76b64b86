import type { NavSpeed, WheelSample } from '../inputs';
import type { Rng } from '../particles/rng';
import { RATE_HZ, type TrueMotion } from './motion';

export const DEFAULT_CAR = {
  /**
   * "obd": whole km/h twice a second; "wheels": all four wheels ten times a second; "turns": now the one and now the other, without the
   * single wheels; "none": no adapter.
   */
  speed: 'obd' as 'obd' | 'wheels' | 'turns' | 'none',
  /** Spread of the reported over the true speed between cars: tyres, wear, pressure. */
  scaleSigma: 0.015,
  /** Share by which this car reads too high on top of that. */
  readsHigh: 0,
  /** Share by which the wheels read more than the standard answer, when they take turns. */
  wheelsReadMore: 0.03,
  /** Where along its way the car is moved with standing wheels, by a ferry or a tow truck; or its adapter hangs at 0 km/h. */
  carried: [] as readonly Stretch[],
  /** How long the answer is old when it comes, s. */
  lagS: 0.15,
  trackWidthM: 1.55,
  /** Difference between the two rear tyres. */
  tyreSigma: 0.001,
};

interface Stretch {
  fromM: number;
  toM: number;
}

const TURN_US = 180_000_000;

export type CarOptions = typeof DEFAULT_CAR;

export interface CarReadings {
  speeds: NavSpeed[];
  wheels: WheelSample[];
}

export function carReadings(motion: TrueMotion, options: CarOptions, random: Rng): CarReadings {
  const scale = 1 + options.readsHigh + options.scaleSigma * random.gauss();
  const tyre = options.tyreSigma * random.gauss();
  if (options.speed === 'none') return { speeds: [], wheels: [] };
  if (options.speed === 'wheels') return wheelReadings(motion, options, { scale, tyre });
  const obd = obdReadings(motion, options, { scale, roundUp: random.uniform() });
  if (options.speed === 'obd') return obd;
  const wheels = wheelReadings(motion, options, { scale: scale * (1 + options.wheelsReadMore), tyre });
  const turnOf = ({ tUs }: NavSpeed) => Math.floor((tUs - motion.startUs) / TURN_US) % 2;
  const speeds = [
    ...obd.speeds.filter(reading => turnOf(reading) === 0),
    ...wheels.speeds.filter(reading => turnOf(reading) === 1),
  ];
  return { speeds, wheels: [] };
}

/** `roundUp`: the fraction of a km/h from which the car reports the next whole one. */
function obdReadings(
  motion: TrueMotion,
  { lagS, carried }: CarOptions,
  { scale, roundUp }: { scale: number; roundUp: number },
): CarReadings {
  const speeds: NavSpeed[] = [];
  for (let i = RATE_HZ / 2; i < motion.e.length; i += RATE_HZ / 2) {
    const thenM = motion.alongM[i];
    const isCarried = carried.some(({ fromM, toM }) => thenM > fromM && thenM < toM);
    const then = isCarried ? 0 : motion.speedMps[Math.max(0, i - Math.round(lagS * RATE_HZ))];
    // The standard answer has no sign: a reversing car reads like one that drives on.
    const rawKph = then === 0 ? 0 : Math.floor(Math.abs(then) * scale * 3.6 + 1 - roundUp);
    speeds.push({ tUs: timeOf(motion, i), speedMps: rawKph / 3.6, rawKph });
  }
  return { speeds, wheels: [] };
}

function wheelReadings(
  motion: TrueMotion,
  { trackWidthM }: CarOptions,
  { scale, tyre }: { scale: number; tyre: number },
): CarReadings {
  const speeds: NavSpeed[] = [];
  const wheels: WheelSample[] = [];
  // What the bus says was measured a tenth of a second before.
  const lag = RATE_HZ / 10;
  for (let i = 2 * lag; i < motion.e.length; i += RATE_HZ / 10) {
    const then = i - lag;
    const speed = motion.speedMps[then];
    const left = -(motion.headingRad[then + 1] - motion.headingRad[then - 1]) * (RATE_HZ / 2);
    const wheel = (side: number, share: number) =>
      Math.round(Math.abs(speed + (side * left * trackWidthM) / 2) * scale * (1 + share) * 360) / 360;
    const wheelsMps = [wheel(-1, 0), wheel(1, 0), wheel(-1, 0), wheel(1, tyre)] as const;
    const speedMps = wheelsMps.reduce((sum, v) => sum + v, 0) / 4;
    const tUs = timeOf(motion, i);
    const reverse = speed < 0;
    wheels.push({ tUs, speedMps, wheelsMps, reverse, noGear: false });
    speeds.push({
      tUs,
      speedMps: reverse ? -speedMps : speedMps,
      rawKph: 3.6 * speedMps, // the car's own figure has no sign
      source: 'can',
    });
  }
  return { speeds, wheels };
}

function timeOf(motion: TrueMotion, i: number): number {
  return motion.startUs + i * (1e6 / RATE_HZ);
}
