import type { CanSpeedSample } from '../speed/canSpeedAverager';

export const PROBATION = {
  /** From this OBD speed on a pair tells the scale; below it the whole km/h of OBD are too coarse. */
  scaleKph: 20,
  /** Pairs below this on both sides say neither that the car stands nor how fast it is. */
  movingKph: 5,
  /** The CAN samples around an OBD sample may be this far apart. */
  bracketUs: 800_000,
  /** A faster change between them makes the pair's time matter too much. */
  steadyKph: 1.5,
  /** CAN agrees that the car stands up to this speed. */
  standKph: 3,
  minScalePairs: 60,
  /** Range of OBD speeds that a correlation needs. */
  minRangeKph: 20,
  minStandPairs: 6,
  /** CAN speed over OBD speed. Speedometers, and some ECUs, read a few per cent high. */
  passScale: [0.92, 1.08],
  passSpread: 0.03,
  passCorrelation: 0.985,
  passStandShare: 0.8,
  /** How far one wheel may lie off the mean of the four. */
  passWheel: 0.03,
  /** Beyond these scales no further driving can help. */
  failScale: [0.8, 1.25],
  failCorrelation: 0.9,
  failStandShare: 0.5,
  failStandPairs: 20,
  failWheel: 0.1,
  /** A car still undecided then fails by the first test it has not passed. */
  maxScalePairs: 600,
};

export type ProbationConfig = typeof PROBATION;

/** For a speed that has proved right before, in what may have been another car: half a minute of driving tells. */
export const BRIEF_PROBATION: ProbationConfig = {
  ...PROBATION,
  minScalePairs: 10,
  minRangeKph: 10,
  minStandPairs: 1,
};

export type ProbationReason = 'scale' | 'spread' | 'correlation' | 'standstill' | 'wheels';

/** Shares and ratios are not a number while nothing tells them. */
export interface ProbationStats {
  scalePairs: number;
  /** Median of CAN speed over OBD speed. */
  scale: number;
  /** Median distance from the scale, relative to it. */
  spread: number;
  correlation: number;
  rangeKph: number;
  standPairs: number;
  standShare: number;
  /** How far the worst wheel lies off the others; null when the wheels are not known. */
  wheelOff: number | null;
}

export interface ProbationVerdict {
  pass: boolean;
  reason: ProbationReason | null;
  stats: ProbationStats;
}

interface Pair {
  obdKph: number;
  canKph: number;
  /** Each wheel over the mean of the four. */
  wheels: number[] | null;
}

const HISTORY_US = 3_000_000;
const PAIRS_PER_CHECK = 10;

/** Judges whether the speed read from a car's CAN bus is its speed, by the speed that the car tells over OBD. */
export class SpeedProbation {
  /** Null while undecided; it never changes again. */
  verdict: ProbationVerdict | null = null;

  private can: CanSpeedSample[] = [];
  /** OBD samples that no later CAN sample has followed yet. */
  private pending: { tUs: number; kph: number }[] = [];
  private readonly moving: Pair[] = [];
  private readonly scalePairs: Pair[] = [];
  private readonly rangeKph = { min: Infinity, max: -Infinity };
  private readonly stand = { n: 0, ok: 0 };
  private sinceCheck = 0;

  constructor(private readonly config: ProbationConfig = PROBATION) {}

  addObd(tUs: number, kph: number): void {
    if (!this.verdict) this.pending.push({ tUs, kph });
  }

  addCan(sample: CanSpeedSample): void {
    if (this.verdict) return;
    const { can, pending } = this;
    can.push(sample);
    while (sample.tUs - can[0].tUs > HISTORY_US) can.shift();
    while (pending.length > 0 && pending[0].tUs < sample.tUs) {
      const { tUs, kph } = pending.shift()!;
      if (this.pair(tUs, kph)) this.checkSometimes();
      if (this.verdict) return;
    }
  }

  stats(): ProbationStats {
    const { moving, scalePairs, stand, rangeKph } = this;
    const ratios = scalePairs.map(({ canKph, obdKph }) => canKph / obdKph);
    const scale = median(ratios);
    return {
      scalePairs: scalePairs.length,
      scale,
      spread: median(ratios.map(ratio => Math.abs(ratio - scale))) / scale,
      correlation: correlationOf(moving),
      rangeKph: Math.max(0, rangeKph.max - rangeKph.min),
      standPairs: stand.n,
      standShare: stand.ok / stand.n,
      wheelOff: wheelOffset(scalePairs),
    };
  }

  /** Whether the sample said something. */
  private pair(tUs: number, obdKph: number): boolean {
    const { config, can } = this;
    let next = can.length;
    while (next > 0 && can[next - 1].tUs > tUs) next--;
    const before = can[next - 1];
    const after = can[next];
    if (!before || !after || after.tUs - before.tUs > config.bracketUs) return false;

    const f = (tUs - before.tUs) / (after.tUs - before.tUs);
    const between = (a: number, b: number) => a + (b - a) * f;
    const canKph = between(before.speedMps, after.speedMps) * 3.6;
    if (obdKph === 0) {
      // Some cars tell 0 over OBD while they reverse.
      if (before.reverse || after.reverse) return false;
      this.stand.n++;
      if (canKph <= config.standKph) this.stand.ok++;
      return true;
    }
    if (Math.abs(after.speedMps - before.speedMps) * 3.6 > config.steadyKph) return false;
    if (obdKph < config.movingKph && canKph < config.movingKph) return false;

    const { wheelsMps } = before;
    const wheels = wheelsMps && after.wheelsMps?.map((mps, i) => between(wheelsMps[i], mps));
    const pair = { obdKph, canKph, wheels: wheels ? overMean(wheels) : null };
    this.moving.push(pair);
    this.rangeKph.min = Math.min(this.rangeKph.min, obdKph);
    this.rangeKph.max = Math.max(this.rangeKph.max, obdKph);
    if (obdKph >= config.scaleKph) this.scalePairs.push(pair);
    return true;
  }

  private checkSometimes(): void {
    if (++this.sinceCheck < PAIRS_PER_CHECK) return;
    this.sinceCheck = 0;
    const stats = this.stats();
    const outcome = judge(stats, this.config);
    if (outcome) this.verdict = { ...outcome, stats };
  }
}

/** Null: not decided yet. */
function judge(stats: ProbationStats, config: ProbationConfig): Omit<ProbationVerdict, 'stats'> | null {
  const fail = (reason: ProbationReason) => ({ pass: false, reason });
  const { scale, correlation, standPairs, standShare, scalePairs, wheelOff } = stats;
  if (scalePairs < config.minScalePairs) return null;
  const ranged = stats.rangeKph >= config.minRangeKph;
  const stood = standPairs >= config.minStandPairs;
  const complete = ranged && stood;

  if (!within(scale, config.failScale)) return fail('scale');
  if (complete && correlation < config.failCorrelation) return fail('correlation');
  if (complete && standPairs >= config.failStandPairs && standShare < config.failStandShare) {
    return fail('standstill');
  }
  if (wheelOff !== null && wheelOff > config.failWheel) return fail('wheels');

  const unmet = firstUnmet(stats, config, ranged, stood);
  if (unmet) return scalePairs >= config.maxScalePairs ? fail(unmet) : null;
  return complete ? { pass: true, reason: null } : null;
}

/** Written so that a figure which is not a number counts as unmet. */
function firstUnmet(
  { scale, spread, correlation, standShare, wheelOff }: ProbationStats,
  config: ProbationConfig,
  ranged: boolean,
  stood: boolean,
): ProbationReason | null {
  if (!within(scale, config.passScale)) return 'scale';
  if (!(spread <= config.passSpread)) return 'spread';
  if (ranged && !(correlation >= config.passCorrelation)) return 'correlation';
  if (stood && !(standShare >= config.passStandShare)) return 'standstill';
  return wheelOff !== null && wheelOff > config.passWheel ? 'wheels' : null;
}

function within(value: number, [low, high]: number[]): boolean {
  return value >= low && value <= high;
}

/** Null for wheels that stand. */
function overMean(wheels: number[]): number[] | null {
  const mean = wheels.reduce((sum, mps) => sum + mps, 0) / wheels.length;
  return mean > 0 ? wheels.map(mps => mps / mean) : null;
}

function wheelOffset(pairs: Pair[]): number | null {
  const rows = pairs.flatMap(({ wheels }) => (wheels ? [wheels] : []));
  if (rows.length === 0) return null;
  return Math.max(...rows[0].map((_, wheel) => Math.abs(median(rows.map(row => row[wheel])) - 1)));
}

function correlationOf(pairs: Pair[]): number {
  const n = pairs.length;
  if (n < 3) return Number.NaN;
  // Counted from the first pair, so that rounding gives no variance to a speed that never varied.
  const [first] = pairs;
  const meanObd = first.obdKph + pairs.reduce((sum, { obdKph }) => sum + obdKph - first.obdKph, 0) / n;
  const meanCan = first.canKph + pairs.reduce((sum, { canKph }) => sum + canKph - first.canKph, 0) / n;
  let [xx, yy, xy] = [0, 0, 0];
  for (const { obdKph, canKph } of pairs) {
    const x = obdKph - meanObd;
    const y = canKph - meanCan;
    xx += x * x;
    yy += y * y;
    xy += x * y;
  }
  // 0 / 0 when one of them never did.
  return xy / Math.sqrt(xx * yy);
}

/** The middle value; not a number for an empty list. */
function median(values: number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 === 1 ? sorted[middle] : (sorted[middle - 1] + sorted[middle]) / 2;
}
