export type Vector = [x: number, y: number, z: number];

/** One reading of the motion sensors, in the signs of `onImuBatch`. */
export interface MotionReading {
  tUs: number;
  /** rad/s */
  gyro: Vector;
  /** m/s² */
  userAccel: Vector;
  gravity: Vector;
}

/** Behind a longer gap (a hidden page has no motion events) and a longer step back the rows begin anew. */
const MAX_GAP_US = 200_000;

/**
 * Turns readings that come at the browser's pace into rows at the asked rate, since the filters count samples.
 * Each row lies on the line between the two readings around it.
 */
export class MotionRows {
  private previous: MotionReading | null = null;
  private nextUs = 0;
  private motion: number[] = [];
  private gyro: number[] = [];
  private accel: number[] = [];
  private rows = 0;
  private readonly periodUs: number;
  private rowsPerBatch: number;

  constructor(
    private readonly options: { rateHz: number; raw: boolean; batchMs: number },
    private readonly onBatch: (batch: { motion: number[]; gyro: number[]; accel: number[] }) => void,
  ) {
    this.periodUs = 1_000_000 / options.rateHz;
    this.rowsPerBatch = this.rowsIn(options.batchMs);
  }

  /** Ends the batch as it is. Further ones are as long as told. */
  collect(batchMs: number): void {
    this.rowsPerBatch = this.rowsIn(batchMs);
    if (this.rows > 0) this.endBatch();
  }

  /** Whether a reading of that time ends a batch. All others can wait for it and be pushed together. */
  isDue(tUs: number): boolean {
    const { previous, nextUs, periodUs, rowsPerBatch, rows } = this;
    if (!previous || previous.tUs - tUs > MAX_GAP_US) return true;
    return tUs >= nextUs + (rowsPerBatch - 1 - rows) * periodUs;
  }

  push(reading: MotionReading): void {
    const { previous } = this;
    this.previous = reading;
    if (!previous || Math.abs(reading.tUs - previous.tUs) > MAX_GAP_US) {
      this.nextUs = reading.tUs;
      return;
    }
    const spanUs = reading.tUs - previous.tUs;
    if (spanUs <= 0) return;
    for (; this.nextUs <= reading.tUs; this.nextUs += this.periodUs) {
      this.addRow(this.nextUs, previous, reading, (this.nextUs - previous.tUs) / spanUs);
    }
  }

  private addRow(tUs: number, a: MotionReading, b: MotionReading, share: number): void {
    const { motion } = this;
    motion.push(tUs);
    pushBetween(motion, a.gyro, b.gyro, share);
    pushBetween(motion, a.userAccel, b.userAccel, share);
    pushBetween(motion, a.gravity, b.gravity, share);
    const end = motion.length;
    pushTilt(motion, motion[end - 3], motion[end - 2], motion[end - 1]);
    if (this.options.raw) {
      const [turn, own, down] = [end - 9, end - 6, end - 3];
      this.gyro.push(tUs, ...motion.slice(turn, own));
      this.accel.push(tUs, ...[0, 1, 2].map(axis => motion[down + axis] + motion[own + axis]));
    }
    if (++this.rows >= this.rowsPerBatch) this.endBatch();
  }

  private rowsIn(ms: number): number {
    return Math.max(1, Math.round((this.options.rateHz * ms) / 1000));
  }

  private endBatch(): void {
    const { motion } = this;
    this.onBatch({ motion, gyro: this.gyro, accel: this.accel });
    this.motion = [];
    this.gyro = [];
    this.accel = [];
    this.rows = 0;
  }
}

function pushBetween(row: number[], from: Vector, to: Vector, share: number): void {
  for (let axis = 0; axis < 3; axis++) row.push(from[axis] + (to[axis] - from[axis]) * share);
}

/** The shortest turn that brings gravity to straight down. Nothing here knows the compass, so it holds no heading. */
function pushTilt(row: number[], x: number, y: number, z: number): void {
  const length = Math.hypot(x, y, z);
  const w = length - z;
  const norm = Math.hypot(w, x, y);
  if (norm > 0) row.push(w / norm, -y / norm, x / norm, 0);
  else row.push(0, 1, 0, 0);
}
