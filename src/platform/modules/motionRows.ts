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
  private readonly rowsPerBatch: number;

  constructor(
    private readonly options: { rateHz: number; raw: boolean; batchMs: number },
    private readonly onBatch: (batch: { motion: number[]; gyro: number[]; accel: number[] }) => void,
  ) {
    this.periodUs = 1_000_000 / options.rateHz;
    this.rowsPerBatch = Math.max(1, Math.round((options.rateHz * options.batchMs) / 1000));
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
    const between = (from: Vector, to: Vector): Vector => [
      from[0] + (to[0] - from[0]) * share,
      from[1] + (to[1] - from[1]) * share,
      from[2] + (to[2] - from[2]) * share,
    ];
    const gyro = between(a.gyro, b.gyro);
    const userAccel = between(a.userAccel, b.userAccel);
    const gravity = between(a.gravity, b.gravity);
    this.motion.push(tUs, ...gyro, ...userAccel, ...gravity, ...tilt(gravity));
    if (this.options.raw) {
      this.gyro.push(tUs, ...gyro);
      this.accel.push(tUs, ...gravity.map((part, axis) => part + userAccel[axis]));
    }
    if (++this.rows < this.rowsPerBatch) return;
    const { motion, accel } = this;
    this.onBatch({ motion, gyro: this.gyro, accel });
    this.motion = [];
    this.gyro = [];
    this.accel = [];
    this.rows = 0;
  }
}

/** The shortest turn that brings gravity to straight down. Nothing here knows the compass, so it holds no heading. */
function tilt([x, y, z]: Vector): [w: number, x: number, y: number, z: number] {
  const length = Math.hypot(x, y, z);
  const w = length - z;
  const norm = Math.hypot(w, x, y);
  return norm > 0 ? [w / norm, -y / norm, x / norm, 0] : [0, 1, 0, 0];
}
