import type { EngineState } from '../nav/mapmatch/inputs';
import type { LinkSnapshot } from '../vehicle/link/linkSnapshot';
import type { LinkHistory } from './linkLog';
import type { Preroll } from './preroll';
import type { EndReason, StartReason } from './tripDetector';
import { TripWay } from './tripWay';
import { END_REASON_CODES, ENGINE_STATE_CODES, LINK_STATE_CODES, TRIP_EVENTS } from './ulog/codes';
import { LINK_STATS, type LinkStatsRow } from './ulog/ulogRecords';
import { type TripLogSink, TripLogWriter } from './ulog/writer';

/** What is told of the trip being recorded. */
export interface CurrentTrip {
  id: string;
  fileName: string;
  startedUs: number;
  startReason: StartReason;
  bytes: number;
  distanceM: number;
  durationS: number;
}

/** What is known when a trip begins. */
export interface TripStart extends Pick<CurrentTrip, 'id' | 'fileName' | 'startedUs' | 'startReason'> {
  /** Both clocks at this moment, which may be later than the start. */
  nowUs: number;
  wallMs: number;
  link: LinkSnapshot;
  engine: EngineState;
  appInfo: Record<string, string>;
  preroll: Preroll;
  linkHistory: LinkHistory;
}

/** The trip being recorded: its file, and what becomes known of it on the way. */
export class OpenTrip {
  readonly writer: TripLogWriter;
  readonly way = new TripWay();
  /** Fails when what led to the trip could not be written. */
  readonly begun: Promise<void> | undefined;
  private trip: CurrentTrip;
  /** VIN and its source, as the file last told them. */
  private loggedVin: string;

  /** Writes all that led to the trip, and lets go of the file when that fails. */
  constructor(sink: TripLogSink, start: TripStart) {
    const { id, fileName, startedUs, startReason, link } = start;
    try {
      this.writer = beginFile(sink, start);
      // What lies back half a minute must not wait for the first tick.
      this.begun = this.writer.flushSoon();
    } catch (error) {
      sink.close();
      throw error;
    }
    this.trip = { id, fileName, startedUs, startReason, bytes: 0, distanceM: 0, durationS: 0 };
    this.loggedVin = vinOf(link);
  }

  /** The same object until the next tick. */
  get current(): CurrentTrip {
    return this.trip;
  }

  /** Some cars tell their VIN only after a while. */
  logVin(link: LinkSnapshot): void {
    if (!link.vehicle?.vin || vinOf(link) === this.loggedVin) return;
    this.loggedVin = vinOf(link);
    this.writer.info('vehicle_vin', link.vehicle.vin);
    this.writer.info('vehicle_vin_source', link.vehicle.vinSource ?? '');
  }

  tick(nowUs: number, wallMs: number, link: LinkSnapshot): Promise<void> | undefined {
    this.writer.write(LINK_STATS, linkStatsRow(link, nowUs));
    const written = this.writer.tick(nowUs, wallMs * 1000);
    this.tell(nowUs);
    return written;
  }

  /** What is told afterwards holds even when the end no longer fits on the disk. */
  end(reason: EndReason, tUs: number): void {
    try {
      this.writer.tripEvent(tUs, TRIP_EVENTS.end, END_REASON_CODES[reason]);
      this.writer.close();
    } finally {
      this.tell(tUs);
    }
  }

  private tell(tUs: number): void {
    const { trip, writer, way } = this;
    const durationS = (tUs - trip.startedUs) / 1e6;
    this.trip = { ...trip, bytes: writer.bytesWritten, distanceM: way.distanceM, durationS };
  }
}

function beginFile(sink: TripLogSink, start: TripStart): TripLogWriter {
  const { startedUs, nowUs, wallMs, link, engine, appInfo, preroll, linkHistory } = start;
  const { startUs, writes } = preroll.take(startedUs);
  const writer = new TripLogWriter(sink, {
    startUs: Math.round(startUs),
    utcUs: Math.round(wallMs * 1000 - (nowUs - startUs)),
    info: {
      ...appInfo,
      trip_id: start.id,
      start_reason: start.startReason,
      adapter_transport: link.adapter?.transport ?? 'none',
      adapter_name: link.adapter?.name ?? '',
      adapter_elm: link.adapter?.elmVersion ?? '',
      adapter_chip: link.adapter?.chip ?? '',
      obd_protocol: link.vehicle?.protocol ?? '',
      vehicle_vin: link.vehicle?.vin ?? '',
      vehicle_vin_source: link.vehicle?.vinSource ?? '',
      imu_frame: 'xArbitraryZVertical',
    },
  });
  for (const { level, tag, tUs, text } of linkHistory.take(startUs)) writer.log(level, tag, tUs, text);
  for (const write of writes) write(writer);
  writer.tripEvent(startedUs, TRIP_EVENTS.start);
  writer.engineState(startedUs, ENGINE_STATE_CODES.indexOf(engine));
  return writer;
}

function linkStatsRow({ stats, link, adapter }: LinkSnapshot, nowUs: number): LinkStatsRow {
  return {
    timestampUs: Math.round(nowUs),
    speedHz: stats?.speedHz ?? 0,
    latencyP50Ms: stats?.latencyP50Ms ?? Number.NaN,
    latencyP95Ms: stats?.latencyP95Ms ?? Number.NaN,
    errors: stats?.errorsLastMinute ?? 0,
    linkState: LINK_STATE_CODES.indexOf(link),
    batteryV: adapter?.batteryV ?? Number.NaN,
  };
}

function vinOf({ vehicle }: LinkSnapshot): string {
  return `${vehicle?.vin ?? ''} ${vehicle?.vinSource ?? ''}`;
}
