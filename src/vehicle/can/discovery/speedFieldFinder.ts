import { type FieldLayout, type FoundSpeed, readField, type SpeedField } from '../profiles/foundSpeed';

export const DISCOVERY = {
  /** Below this the whole km/h of OBD are too coarse. */
  movingKph: 5,
  /** The frames around an OBD sample may be this far apart. */
  bracketUs: 800_000,
  /** A sample counts only while the car keeps its speed: then the exact time matters less. */
  steadyKph: 2,
  steadyUs: 1_200_000,
  /** Pairs that a message needs before it is judged, and the range of speeds that they must cover. */
  judgePairs: 120,
  judgeRangeKph: 30,
  /** Engine speed in one gear, pedals and odometers correlate too, but not as well. */
  minR: 0.995,
  kphPerCount: [0.002, 1],
  /** The fitted zero must be what the field shows while the car stands. */
  standKph: 1.5,
  /** The fields of one message share their scale. */
  sameScale: 0.03,
};

export type DiscoveryConfig = typeof DISCOVERY;

const SHIFTS = [0, 1, 2, 3, 4];
const WIDTHS = [16, 15, 14, 13, 12, 11];
const HISTORY_US = 3_000_000;
const WAIT_US = 2_000_000;
const MIN_STANDING = 3;
const STANDING_KEPT = 100;
/** Under this a message does not even resemble a speed. */
const HOPELESS_R = 0.9;
/** A message with fewer than four fields may still show another one: it is given this many times the pairs. */
const PATIENCE = 3;
const TIE_R = 0.001;

/** Every place and width that a speed field can have in a frame of that length. */
export function layouts(len: number): FieldLayout[] {
  const all: FieldLayout[] = [];
  for (let byte = 0; byte + 1 < len; byte++) {
    for (const endian of ['be', 'le'] as const) {
      for (const shift of SHIFTS) {
        for (const bits of WIDTHS) if (shift + bits <= 16) all.push({ byte, endian, shift, bits });
      }
    }
  }
  return all;
}

interface Frame {
  tUs: number;
  data: ArrayLike<number>;
}

/** What was heard of one CAN id, and a running fit of every layout's count over the OBD speed. */
class Candidate {
  readonly layouts: FieldLayout[];
  frames: Frame[] = [];
  /** Pairs taken while moving, and the sums of their speeds: the same for all layouts. */
  pairs = 0;
  private sumKph = 0;
  private sumKph2 = 0;
  /** By layout, the sums of its counts, their squares and their products with the speed. */
  private readonly sumCount: Float64Array;
  private readonly sumCount2: Float64Array;
  private readonly sumProduct: Float64Array;
  /** Frames sent while the car stood, the latest last. */
  private readonly standing: Frame[] = [];

  constructor(
    readonly id: number,
    readonly len: number,
  ) {
    this.layouts = layouts(len);
    const sums = () => new Float64Array(this.layouts.length);
    this.sumCount = sums();
    this.sumCount2 = sums();
    this.sumProduct = sums();
  }

  addFrame(frame: Frame): void {
    this.frames.push(frame);
    while (frame.tUs - this.frames[0].tUs > HISTORY_US) this.frames.shift();
  }

  hasFrameAfter(tUs: number): boolean {
    return this.frames.length > 0 && this.frames.at(-1)!.tUs > tUs;
  }

  /** The frames right before and after that time, if they are near enough to each other. */
  around(tUs: number, maxGapUs: number): [Frame, Frame] | null {
    const { frames } = this;
    let next = frames.length;
    while (next > 0 && frames[next - 1].tUs > tUs) next--;
    if (next === 0 || next === frames.length) return null;
    const [before, after] = [frames[next - 1], frames[next]];
    return after.tUs - before.tUs <= maxGapUs ? [before, after] : null;
  }

  addStanding(frame: Frame): void {
    this.standing.push(frame);
    if (this.standing.length > STANDING_KEPT) this.standing.shift();
  }

  addMoving(kph: number, tUs: number, [before, after]: [Frame, Frame]): void {
    const f = (tUs - before.tUs) / (after.tUs - before.tUs);
    this.pairs++;
    this.sumKph += kph;
    this.sumKph2 += kph * kph;
    for (let i = 0; i < this.layouts.length; i++) {
      const from = readField(this.layouts[i], before.data);
      const count = from + (readField(this.layouts[i], after.data) - from) * f;
      this.sumCount[i] += count;
      this.sumCount2[i] += count * count;
      this.sumProduct[i] += count * kph;
    }
  }

  /** The line of counts over km/h by least squares. What it lacks to be one is not a number. */
  line(i: number): { slope: number; zero: number; r: number } {
    const { pairs: n, sumKph, sumKph2, sumCount, sumCount2, sumProduct } = this;
    const varKph = sumKph2 - (sumKph * sumKph) / n;
    const varCount = sumCount2[i] - (sumCount[i] * sumCount[i]) / n;
    const covariance = sumProduct[i] - (sumKph * sumCount[i]) / n;
    const slope = varKph > 0 ? covariance / varKph : Number.NaN;
    const r = varKph > 0 && varCount > 0 ? covariance / Math.sqrt(varKph * varCount) : Number.NaN;
    return { slope, zero: (sumCount[i] - slope * sumKph) / n, r };
  }

  /** The count while the car stood, in most frames: in some it creeps along already. Null when it hardly ever stood. */
  standingCount(i: number): number | null {
    const { standing } = this;
    if (standing.length < MIN_STANDING) return null;
    const counts = standing.map(({ data }) => readField(this.layouts[i], data)).sort((a, b) => a - b);
    return counts[counts.length >> 1];
  }
}

/** Searches the frames of a few CAN ids for fields that rise in a straight line with the OBD speed. */
export class SpeedFieldFinder {
  private readonly ids: Set<number>;
  /** The ids heard so far. */
  private readonly heard = new Map<number, Candidate>();
  /** OBD samples that wait for the frames after them. */
  private readonly pending: { tUs: number; kph: number; steady: boolean }[] = [];
  private lastObd: { tUs: number; kph: number } | null = null;
  private standing = 0;
  private minKph = Infinity;
  private maxKph = -Infinity;

  constructor(
    ids: number[],
    private readonly config: DiscoveryConfig = DISCOVERY,
  ) {
    this.ids = new Set(ids);
  }

  addFrame(id: number, tUs: number, data: ArrayLike<number>): void {
    if (!this.ids.has(id) || data.length < 2) return;
    let candidate = this.heard.get(id);
    if (!candidate) {
      candidate = new Candidate(id, data.length);
      this.heard.set(id, candidate);
    }
    if (data.length !== candidate.len) return;
    candidate.addFrame({ tUs, data });

    const { pending } = this;
    while (pending.length > 0) {
      const [{ tUs: obdUs }] = pending;
      if (tUs - obdUs <= WAIT_US && !this.allHeardAfter(obdUs)) return;
      this.pair(pending.shift()!);
    }
  }

  addObd(tUs: number, kph: number): void {
    const { config, lastObd } = this;
    const steady =
      lastObd !== null &&
      tUs - lastObd.tUs <= config.steadyUs &&
      Math.abs(kph - lastObd.kph) <= config.steadyKph;
    this.pending.push({ tUs, kph, steady });
    this.lastObd = { tUs, kph };
  }

  /** Null: not decided yet. `found` is null when none of the ids carries a speed. */
  judge(): { found: FoundSpeed | null } | null {
    const { judgeRangeKph, judgePairs } = this.config;
    const pairs = [...this.heard.values()].map(candidate => candidate.pairs);
    const most = Math.max(0, ...pairs);
    const least = pairs.length > 0 ? Math.min(...pairs) : 0;
    const isDriven = this.maxKph - this.minKph >= judgeRangeKph && this.standing >= MIN_STANDING;
    if (!isDriven || most < judgePairs) return null;

    const found = this.best();
    if (found && found.fields.length >= 4) return { found };
    const allPaired = least >= judgePairs;
    if (allPaired && !found && this.bestR() < HOPELESS_R) return { found: null };
    return (allPaired ? least : most) >= PATIENCE * judgePairs ? { found } : null;
  }

  private allHeardAfter(tUs: number): boolean {
    for (const candidate of this.heard.values()) if (!candidate.hasFrameAfter(tUs)) return false;
    return true;
  }

  private pair({ tUs, kph, steady }: { tUs: number; kph: number; steady: boolean }): void {
    const isStanding = kph === 0;
    if (!isStanding && (!steady || kph < this.config.movingKph)) return;
    let taken = false;
    for (const candidate of this.heard.values()) {
      const frames = candidate.around(tUs, this.config.bracketUs);
      if (!frames) continue;
      taken = true;
      if (isStanding) candidate.addStanding(frames[0]);
      else candidate.addMoving(kph, tUs, frames);
    }
    if (!taken) return;
    if (isStanding) {
      this.standing++;
    } else {
      this.minKph = Math.min(this.minKph, kph);
      this.maxKph = Math.max(this.maxKph, kph);
    }
  }

  /** The message with the most fields; of equals the one that fits better. */
  private best(): FoundSpeed | null {
    let best: { found: FoundSpeed; r: number } | null = null;
    for (const id of this.ids) {
      const candidate = this.heard.get(id);
      const fields = candidate ? this.fieldsOf(candidate) : [];
      if (!candidate || fields.length === 0) continue;
      const { len, pairs } = candidate;
      const r = sumR(fields) / fields.length;
      const lead = best ? fields.length - best.found.fields.length || r - best.r : 1;
      if (lead > 0) best = { found: { id, len, fields, pairs, rangeKph: this.maxKph - this.minKph }, r };
    }
    return best?.found ?? null;
  }

  private bestR(): number {
    let best = -1;
    for (const candidate of this.heard.values()) {
      if (candidate.pairs < this.config.judgePairs) continue;
      candidate.layouts.forEach((_, i) => {
        const { r } = candidate.line(i);
        if (r > best) best = r;
      });
    }
    return best;
  }

  /** The speed fields of one message, none sharing a byte, by byte. */
  private fieldsOf(candidate: Candidate): SpeedField[] {
    if (candidate.pairs < this.config.judgePairs) return [];
    const places = new Map<string, SpeedField[]>();
    candidate.layouts.forEach((layout, i) => {
      const field = this.fit(candidate, i);
      if (!field) return;
      const place = `${layout.byte}${layout.endian}`;
      places.set(place, [...(places.get(place) ?? []), field]);
    });
    const fields = [...places.values()].map(widest);
    if (fields.length === 0) return [];
    const { kphPerCount: scale } = fields.reduce((best, field) => (field.r > best.r ? field : best));
    return mostApart(
      fields.filter(({ kphPerCount }) => Math.abs(kphPerCount / scale - 1) <= this.config.sameScale),
      candidate.len,
    );
  }

  /** The layout as a speed field, if its counts are a speed. */
  private fit(candidate: Candidate, i: number): SpeedField | null {
    const { minR, standKph, kphPerCount: range } = this.config;
    const { slope, zero, r } = candidate.line(i);
    if (!(r >= minR && slope > 0)) return null;
    const kphPerCount = 1 / slope;
    if (kphPerCount < range[0] || kphPerCount > range[1]) return null;
    const standing = candidate.standingCount(i);
    if (standing !== null && Math.abs(standing - zero) * kphPerCount > standKph) return null;
    return { ...candidate.layouts[i], kphPerCount, offset: standing ?? zero, r };
  }
}

/** Of the layouts of one place that fit about equally well, the one with the most of the count's bits. */
function widest(fields: SpeedField[]): SpeedField {
  const bestR = Math.max(...fields.map(({ r }) => r));
  return fields
    .filter(({ r }) => r >= bestR - TIE_R)
    .reduce((best, field) => {
      const lead = best.shift - field.shift || field.bits - best.bits;
      return lead > 0 ? field : best;
    });
}

/**
 * The most fields that share no byte; of equally many, those that fit best. The high byte of one wheel and the low
 * byte of the next can fit as well as a true field, but such a mixture leaves room for fewer others.
 */
function mostApart(fields: SpeedField[], len: number): SpeedField[] {
  // By number of bytes, the best choice among the fields that lie within the first so many.
  const choices: SpeedField[][] = [[], []];
  for (let byte = 0; byte + 1 < len; byte++) {
    const withField = fields.filter(field => field.byte === byte).map(field => [...choices[byte], field]);
    choices.push(withField.reduce(better, choices[byte + 1]));
  }
  return choices[len];
}

function better(a: SpeedField[], b: SpeedField[]): SpeedField[] {
  return (b.length - a.length || sumR(b) - sumR(a)) > 0 ? b : a;
}

function sumR(fields: SpeedField[]): number {
  return fields.reduce((sum, { r }) => sum + r, 0);
}
