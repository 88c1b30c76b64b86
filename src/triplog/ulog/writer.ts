import type { MotionRow, RawRow } from '../../vehicle/sensors/sensorRecords';
import type { LogTag } from './codes';
import { LOG_LEVEL, type LogLevel, ULogEncoder } from './container';
import * as records from './ulogRecords';

/** The open file. `writeSoon` tells when the disk has the block. */
export interface TripLogSink {
  write(bytes: Uint8Array): void;
  writeSoon?(bytes: Uint8Array): Promise<void>;
  close(): void;
}

export interface TripLogStart {
  startUs: number;
  /** UTC microseconds of the same instant. */
  utcUs: number;
  /** Written in this order: numbers as `uint32_t`, everything else as text. */
  info: Record<string, string | number>;
}

export const DEFAULT_WRITER_OPTIONS = {
  /** What a killed app may lose. */
  flushIntervalUs: 1_000_000,
  /** So many waiting bytes go out before that time. */
  flushBytes: 64 * 1024,
  /** Above this, while ticks are late, motion samples and CAN frames are left out. */
  maxBufferBytes: 1024 * 1024,
  /** The two clocks drift apart by some milliseconds an hour. */
  timeSyncIntervalUs: 60_000_000,
};

/**
 * Writes one trip file. Records wait in memory for the next tick; every block that reaches the file ends at the end
 * of a message, so a file that was cut off reads well up to there.
 */
export class TripLogWriter {
  /** Bytes handed to the file. */
  bytesWritten = 0;

  private readonly opts: typeof DEFAULT_WRITER_OPTIONS;
  private readonly enc: ULogEncoder;
  private lastFlushUs: number;
  private lastTimeSyncUs: number;
  private droppedSinceUs: number | null = null;
  private closed = false;

  constructor(
    private readonly sink: TripLogSink,
    { startUs, utcUs, info }: TripLogStart,
    options: Partial<typeof DEFAULT_WRITER_OPTIONS> = {},
  ) {
    this.opts = { ...DEFAULT_WRITER_OPTIONS, ...options };
    this.enc = new ULogEncoder(startUs);
    this.enc.infoUint32('zel_log_ver', records.ZEL_LOG_VERSION);
    for (const [key, value] of Object.entries(info)) {
      if (typeof value === 'number') this.enc.infoUint32(key, value);
      else this.enc.infoString(key, value);
    }
    for (const format of records.ALL_FORMATS) this.enc.format(format);
    for (const { name } of records.ALL_FORMATS) this.enc.subscribe(name);
    this.lastFlushUs = startUs;
    this.lastTimeSyncUs = startUs;
    this.timeSync(startUs, utcUs);
    this.flush();
  }

  /** Adds a record. Kinds that come by the hundred a second have functions of their own below. */
  write<Row>({ name, fields }: records.RecordFormat<Row>, row: Row): void {
    this.enc.data(
      name,
      fields.map(field => field.of(row)),
    );
  }

  imuMotion(row: MotionRow): void {
    this.writeWithinBudget(records.IMU_MOTION, row);
  }

  gyroRaw(row: RawRow): void {
    this.writeWithinBudget(records.GYRO_RAW, row);
  }

  accelRaw(row: RawRow): void {
    this.writeWithinBudget(records.ACCEL_RAW, row);
  }

  canFrame(row: records.CanFrameRow): void {
    this.writeWithinBudget(records.CAN_FRAME, row);
  }

  /** `state`: place in `ENGINE_STATE_CODES`. */
  engineState(timestampUs: number, state: number): void {
    this.write(records.ENGINE_STATE, { timestampUs, state });
  }

  /** `event`: of `TRIP_EVENTS`. */
  tripEvent(timestampUs: number, event: number, reason = 0): void {
    this.write(records.TRIP_EVENT, { timestampUs, event, reason });
  }

  timeSync(timestampUs: number, utcUs: number): void {
    this.write(records.TIME_SYNC, { timestampUs, utcUs });
    this.lastTimeSyncUs = timestampUs;
  }

  info(key: string, text: string): void {
    this.enc.infoString(key, text);
  }

  log(level: LogLevel, tag: LogTag, tUs: number, text: string): void {
    this.enc.tagged(LOG_LEVEL[level], tag, tUs, text);
  }

  /** Called once a second with both clocks. */
  tick(nowUs: number, utcUs: number): Promise<void> | undefined {
    if (this.closed) return;
    const { timeSyncIntervalUs, flushIntervalUs, flushBytes } = this.opts;
    if (nowUs - this.lastTimeSyncUs >= timeSyncIntervalUs) this.timeSync(nowUs, utcUs);
    if (nowUs - this.lastFlushUs < flushIntervalUs && this.enc.pendingBytes < flushBytes) return;
    this.lastFlushUs = nowUs;
    return this.flushSoon();
  }

  /** As `flush`. Where the file can tell it, the promise is that the disk has the records. */
  flushSoon(): Promise<void> | undefined {
    if (!this.sink.writeSoon || this.closed || this.enc.pendingBytes === 0) {
      this.flush();
      return;
    }
    const block = this.takeBlock();
    this.bytesWritten += block.length;
    return this.sink.writeSoon(block).catch(error => {
      this.bytesWritten -= block.length;
      throw error;
    });
  }

  flush(): void {
    if (this.closed || this.enc.pendingBytes === 0) return;
    const block = this.takeBlock();
    this.sink.write(block);
    this.bytesWritten += block.length;
  }

  /** Lets go of the file even when the last block no longer fits on the disk. */
  close(): void {
    if (this.closed) return;
    try {
      this.flush();
    } finally {
      this.closed = true;
      this.sink.close();
    }
  }

  private takeBlock(): Uint8Array {
    this.enc.sync();
    return this.enc.take();
  }

  /** For the records that come by the hundred a second. */
  private writeWithinBudget<Row extends { timestampUs: number }>(
    format: records.RecordFormat<Row>,
    row: Row,
  ): void {
    if (this.enc.pendingBytes >= this.opts.maxBufferBytes) {
      this.droppedSinceUs ??= row.timestampUs;
      return;
    }
    if (this.droppedSinceUs !== null) {
      this.enc.dropout((row.timestampUs - this.droppedSinceUs) / 1000);
      this.droppedSinceUs = null;
    }
    this.write(format, row);
  }
}
