import type { EngineState } from '../nav/mapmatch/inputs';
import { nextTurn } from '../platform/clock';
import { Emitter } from '../platform/emitter';
import { reasonOf } from '../platform/errors';
import { every as repeat } from '../platform/every';
import type { Uri } from '../platform/files';
import type { KvStore } from '../platform/kvStore';
import type { LinkSnapshot } from '../vehicle/link/linkSnapshot';
import type { VehicleLinkCore } from '../vehicle/link/vehicleLinkCore';
import type { GnssRecord, ImuBatch } from '../vehicle/sensors/sensorRecords';
import type { SensorService } from '../vehicle/sensors/service';
import { CutOffTrips } from './cutOffTrips';
import { LinkHistory, type LinkStreams, recordLink } from './linkLog';
import { type CurrentTrip, OpenTrip } from './openTrip';
import { Preroll, type Write } from './preroll';
import { type EndReason, type StartReason, TripDetector, type TripState } from './tripDetector';
import { fileStamp, roomLeft, type TripFiles, tripFileName, tripId } from './tripFiles';
import { TripIndex, type TripSummary } from './tripIndex';
import { detectorConfig, loadTripSettings, SETTINGS_KEY, type TripSettings } from './tripSettings';
import { ENGINE_STATE_CODES, LOG_TAGS, TRIP_EVENTS } from './ulog/codes';
import * as records from './ulog/ulogRecords';

export interface RecorderDeps {
  link: LinkStreams & Pick<VehicleLinkCore, 'getSnapshot' | 'subscribe' | 'onSpeed' | 'onEngineState'>;
  sensors: Pick<SensorService, 'gnss' | 'imu' | 'want'>;
  files: TripFiles;
  store: KvStore;
  /** Monotonic: the time of every record. */
  nowUs(): number;
  /** What every file says of the app, the phone and their settings. */
  appInfo(): Record<string, string>;
  /** UTC. */
  wallMs?(): number;
  /** A repeating timer; returns its end. */
  every?(ms: number, run: () => void): () => void;
}

export interface RecorderSnapshot {
  state: TripState;
  /** Null while recording when no file could be opened; `lastError` then says why. */
  current: CurrentTrip | null;
  /** Newest first. */
  trips: readonly TripSummary[];
  /** False while the trip folder cannot be listed: `trips` is then empty and says nothing. */
  tripsKnown: boolean;
  settings: TripSettings;
  freeBytes: number;
  /** What went wrong last; forgotten when the next trip begins. */
  lastError: string | null;
}

const TICK_MS = 1000;
/** Enough for some three hours of driving. */
const NEEDED_BYTES = 200 * 1024 * 1024;
/** How soon a drive whose file could not be begun or written gets another try. */
const RETRY_US = 60_000_000;

const ALIVE_KEY = 'trips.manual';
const ALIVE_EVERY_MS = 30_000;
/** A recording by hand goes on after the app was gone for no longer than this. */
export const MANUAL_RESUME_WITHIN_MS = 600_000;

/**
 * Records every drive into a file of its own, and keeps the list of them. All that others have to say about a drive
 * goes through here; between drives it is kept for half a minute while the car is awake, and dropped otherwise.
 */
export class TripRecorder {
  /** One line for each start, end and failure. */
  readonly events = new Emitter<[string]>();
  /** A trip file is open and listed. */
  readonly tripStarted = new Emitter<[]>();

  private readonly changes = new Emitter<[]>();
  private readonly detector: TripDetector;
  private readonly index: TripIndex;
  private readonly cutOff: CutOffTrips;
  private readonly preroll = new Preroll();
  private readonly linkHistory = new LinkHistory();
  private readonly wallMs: () => number;
  /** Small things to remember; a full disk must not stop what goes on around them. */
  private readonly store: KvStore;
  private snapshot: RecorderSnapshot;
  private open: OpenTrip | null = null;
  /** A drive goes on without a file, which could not be begun. */
  private unopened: { reason: StartReason; triedUs: number } | null = null;
  /** When a file could last not be written. */
  private failedUs = Number.NEGATIVE_INFINITY;
  private archiving: Promise<Uri> | null = null;
  private unsubscribers: (() => void)[] = [];
  private isLinkUp = false;
  private engine: EngineState = 'unknown';
  private manualAliveMs = 0;

  constructor(private readonly deps: RecorderDeps) {
    this.wallMs = deps.wallMs ?? Date.now;
    this.store = {
      getJson: key => deps.store.getJson(key),
      setJson: (key, value) => {
        try {
          deps.store.setJson(key, value);
        } catch (error) {
          this.report(error);
        }
      },
    };
    this.index = new TripIndex(deps.files, this.store);
    this.cutOff = new CutOffTrips(deps.files, this.index);
    const settings = loadTripSettings(this.store);
    this.detector = new TripDetector(
      {
        onStart: (reason, tUs) => this.beginTrip(reason, tUs),
        onEnd: (reason, tUs) => this.endTrip(reason, tUs),
        onState: () => this.syncSensors(),
      },
      detectorConfig(settings),
    );
    this.snapshot = {
      state: 'idle',
      current: null,
      trips: [],
      tripsKnown: false,
      settings,
      freeBytes: Number.POSITIVE_INFINITY,
      lastError: null,
    };
    this.index.reconcile();
    this.publish();
    this.measureRoom();
  }

  // Each takes the rows of one kind. They stand alone: whoever has such rows gets the function.
  readonly navEstimate = this.rowsOf(records.NAV_ESTIMATE);
  readonly navMapMatch = this.rowsOf(records.NAV_MAPMATCH);
  readonly navRoute = this.rowsOf(records.NAV_ROUTE);
  readonly navRoutePoint = this.rowsOf(records.NAV_ROUTE_POINT);
  readonly navRouteManeuver = this.rowsOf(records.NAV_ROUTE_MANEUVER);
  readonly navRouteStop = this.rowsOf(records.NAV_ROUTE_STOP);
  readonly navRouteProgress = this.rowsOf(records.NAV_ROUTE_PROGRESS);
  readonly appStats = this.rowsOf(records.APP_STATS);

  getSnapshot = (): RecorderSnapshot => this.snapshot;

  /** The listener is called after every change of the snapshot. */
  subscribe = (listener: () => void): (() => void) => this.changes.on(listener);

  start(): void {
    if (this.unsubscribers.length > 0) return;
    const { link, sensors, every = repeat } = this.deps;
    this.unsubscribers = [
      link.subscribe(() => this.onLinkSnapshot()),
      link.onEngineState((state, tUs) => this.onEngine(state, tUs)),
      link.onSpeed(({ raw, tUs, speedMps }) => {
        this.detector.onSpeed(raw, tUs);
        this.open?.way.addSpeed(tUs, speedMps);
      }),
      ...recordLink(link, {
        record: (tUs, write) => this.record(tUs, write),
        keep: line => !this.open && this.linkHistory.add(line),
      }),
      sensors.gnss.on(fix => this.onFix(fix)),
      sensors.imu.on(batch => this.onImu(batch)),
      every(TICK_MS, () => this.tick()),
    ];
    this.engine = link.getSnapshot().engine;
    this.onLinkSnapshot();
  }

  stop(): void {
    for (const unsubscribe of this.unsubscribers.splice(0)) unsubscribe();
    this.manualStop();
    this.deps.sensors.want(false, false);
  }

  manualStart(): void {
    this.detector.manualStart(this.deps.nowUs());
  }

  /** Ends the trip, whoever began it. */
  manualStop(): void {
    this.detector.manualStop(this.deps.nowUs());
  }

  /** Goes on with a recording by hand that the end of the app cut off, in a new file. */
  resumeManual(): void {
    const mark = this.store.getJson<{ aliveMs: number }>(ALIVE_KEY);
    if (!mark) return;
    const ageMs = this.wallMs() - mark.aliveMs;
    if (!(ageMs >= 0 && ageMs <= MANUAL_RESUME_WITHIN_MS)) {
      this.store.setJson(ALIVE_KEY, null);
      return;
    }
    this.manualStart();
    this.note(
      'manual recording resumed: the app ended without stopping it, ' +
        `last seen recording ${Math.round(ageMs / 1000)} s ago`,
    );
  }

  marker(text = 'marker'): void {
    const nowUs = this.deps.nowUs();
    this.record(nowUs, writer => writer.tripEvent(nowUs, TRIP_EVENTS.marker));
    this.note(text);
  }

  /** One line of English for the log. A function of its own: every service gets it. */
  note = (text: string): void => {
    const nowUs = this.deps.nowUs();
    this.record(nowUs, writer => writer.log('info', LOG_TAGS.app, nowUs, text));
  };

  updateSettings(patch: Partial<TripSettings>): void {
    const settings = { ...this.snapshot.settings, ...patch };
    this.store.setJson(SETTINGS_KEY, settings);
    this.detector.config = detectorConfig(settings);
    this.publish({ settings });
  }

  tripUri({ fileName }: Pick<TripSummary, 'fileName'>): Uri {
    return this.deps.files.uri(fileName);
  }

  deleteTrip(id: string): void {
    this.deleteTrips([id]);
  }

  deleteAll(): void {
    this.deleteTrips(this.index.trips.map(({ id }) => id));
  }

  /** Never deletes the trip being recorded. */
  deleteTrips(ids: readonly string[]): void {
    this.index.remove(this.index.trips.filter(({ id }) => ids.includes(id) && id !== this.open?.current.id));
    this.publish();
  }

  /** In turns of their own, since whoever wants it is about to show the trips. */
  refresh(): void {
    nextTurn(() => {
      this.index.reconcile();
      this.publish();
      void this.cutOff.measure({
        isOpen: id => id === this.open?.current.id,
        onMeasured: () => this.publish(),
      });
    });
    this.measureRoom();
  }

  /** Packs all trips but the one being recorded into one ZIP; null when there are none. */
  async archiveAll(): Promise<Uri | null> {
    // There is room for one archive only, so a second wish gets the one under way.
    if (this.archiving) return this.archiving;
    const entries = this.index.trips
      .filter(({ id }) => id !== this.open?.current.id)
      .map(({ fileName, startUtcMs, endUtcMs = startUtcMs }) => ({
        name: fileName,
        modified: new Date(endUtcMs),
      }));
    if (entries.length === 0) return null;
    this.archiving = this.deps.files.archive(`zel-trips-${fileStamp(this.wallMs())}.zip`, entries);
    try {
      return await this.archiving;
    } finally {
      this.archiving = null;
    }
  }

  private rowsOf<Row extends { timestampUs: number }>(format: records.RecordFormat<Row>): (row: Row) => void {
    return row => this.record(row.timestampUs, writer => writer.write(format, row));
  }

  /** The one way into the log: into the open file, else into the preroll while one is wanted. */
  private record(tUs: number, write: Write): void {
    if (this.open) {
      try {
        write(this.open.writer);
      } catch (error) {
        this.fail(error);
      }
    } else if (this.detector.wantsPreroll) {
      this.preroll.add(tUs, write);
    }
  }

  private onLinkSnapshot(): void {
    const snapshot = this.linkNow();
    const { open } = this;
    if (open) this.record(this.deps.nowUs(), () => open.logVin(snapshot));
    const { link } = snapshot;
    const isUp = link === 'standby' || link === 'initializing' || link === 'polling';
    if (isUp === this.isLinkUp) return;
    this.isLinkUp = isUp;
    this.detector.onLink(isUp, this.deps.nowUs());
    this.syncSensors();
  }

  private onEngine(state: EngineState, tUs: number): void {
    this.engine = state;
    this.record(tUs, writer => writer.engineState(tUs, ENGINE_STATE_CODES.indexOf(state)));
    this.detector.onEngine(state, tUs);
    this.syncSensors();
  }

  private onFix(fix: GnssRecord): void {
    this.open?.way.addFix(fix);
    this.record(fix.timestampUs, writer => writer.write(records.GNSS, fix));
  }

  private onImu({ motion, gyro, accel }: ImuBatch): void {
    for (const row of motion) this.record(row.timestampUs, writer => writer.imuMotion(row));
    for (const row of gyro) this.record(row.timestampUs, writer => writer.gyroRaw(row));
    for (const row of accel) this.record(row.timestampUs, writer => writer.accelRaw(row));
  }

  private beginTrip(startReason: StartReason, startedUs: number): void {
    const triedUs = this.deps.nowUs();
    this.unopened = { reason: startReason, triedUs };
    // On a full disk a car that drives on would begin another file each second.
    if (startReason !== 'manual' && triedUs - this.failedUs < RETRY_US) return;
    if (roomLeft(this.deps.files) < NEEDED_BYTES) {
      this.publish({ lastError: 'not enough free space (< 200 MB)' });
      return;
    }
    const wallMs = this.wallMs();
    const id = tripId();
    const fileName = tripFileName(wallMs, id, startReason === 'manual');
    const link = this.linkNow();
    try {
      this.open = new OpenTrip(this.deps.files.create(fileName), {
        id,
        fileName,
        startedUs,
        startReason,
        nowUs: this.deps.nowUs(),
        wallMs,
        link,
        engine: this.engine,
        appInfo: this.deps.appInfo(),
        preroll: this.preroll,
        linkHistory: this.linkHistory,
      });
    } catch (error) {
      this.fail(error);
      return;
    }
    this.watch(this.open, this.open.begun);
    this.unopened = null;
    this.index.add({
      id,
      fileName,
      startUtcMs: wallMs,
      startReason,
      bytes: 0,
      distanceM: 0,
      adapterName: link.adapter?.name ?? undefined,
      complete: false,
    });
    if (startReason === 'manual') this.markAlive();
    this.events.emit(`trip started (${startReason})`);
    this.publish({ lastError: null });
    this.syncSensors();
    this.tripStarted.emit();
  }

  private endTrip(endReason: EndReason, tUs: number): void {
    const { open } = this;
    this.unopened = null;
    if (!open) return;
    // First of all: a file that cannot be closed fails, and a failure ends the open trip.
    this.open = null;
    if (open.current.startReason === 'manual') this.store.setJson(ALIVE_KEY, null);
    try {
      open.end(endReason, tUs);
    } catch (error) {
      this.fail(error);
    }
    const { id, durationS, bytes, distanceM } = open.current;
    // It may have ended while the phone slept.
    const endUtcMs = this.wallMs() - (this.deps.nowUs() - tUs) / 1000;
    this.index.complete(id, { endUtcMs, durationS, endReason, bytes, distanceM });
    this.events.emit(`trip ended (${endReason})`);
    this.publish();
    this.measureRoom();
    this.syncSensors();
  }

  private tick(): void {
    const nowUs = this.deps.nowUs();
    this.detector.tick(nowUs);
    if (this.detector.wantsPreroll) this.preroll.expire(nowUs);
    else this.preroll.clear();
    if (this.unopened && nowUs - this.unopened.triedUs >= RETRY_US) {
      this.beginTrip(this.unopened.reason, nowUs);
    }
    const { open } = this;
    if (!open) {
      this.showState();
      return;
    }
    const wallMs = this.wallMs();
    try {
      this.watch(open, open.tick(nowUs, wallMs, this.linkNow()));
    } catch (error) {
      this.fail(error);
      return;
    }
    const isManual = open.current.startReason === 'manual';
    // The clock may be set back meanwhile.
    if (isManual && Math.abs(wallMs - this.manualAliveMs) >= ALIVE_EVERY_MS) this.markAlive();
    this.publish();
  }

  /** Without adapter and car once their connection is closed: the next drive may be in another car. */
  private linkNow(): LinkSnapshot {
    const snapshot = this.deps.link.getSnapshot();
    return snapshot.activeDeviceId === null ? { ...snapshot, adapter: null, vehicle: null } : snapshot;
  }

  /** Left behind, the mark tells the next start of the app that a recording was cut off. */
  private markAlive(): void {
    this.manualAliveMs = this.wallMs();
    this.store.setJson(ALIVE_KEY, { aliveMs: this.manualAliveMs });
  }

  private syncSensors(): void {
    const { state, wantsPreroll } = this.detector;
    const isRecording = state === 'recording';
    this.deps.sensors.want(isRecording || state === 'lingering' || wantsPreroll, isRecording || wantsPreroll);
    this.showState();
  }

  private measureRoom(): void {
    nextTurn(() => this.publish({ freeBytes: roomLeft(this.deps.files) }));
  }

  private watch(trip: OpenTrip, written: Promise<void> | undefined): void {
    written?.catch(error => {
      if (this.open === trip) this.fail(error);
      else this.report(error);
    });
  }

  /** Ends the open trip: what cannot be written is no record of a drive. */
  private fail(error: unknown): void {
    this.failedUs = this.deps.nowUs();
    this.report(error);
    if (this.open) this.manualStop();
  }

  private report(error: unknown): void {
    const message = reasonOf(error);
    this.publish({ lastError: message });
    this.events.emit(`recorder error: ${message}`);
  }

  private showState(): void {
    if (this.snapshot.state !== this.detector.state) this.publish();
  }

  private publish(change: Partial<RecorderSnapshot> = {}): void {
    this.snapshot = {
      ...this.snapshot,
      state: this.detector.state,
      current: this.open?.current ?? null,
      trips: this.index.trips,
      tripsKnown: this.index.isRead,
      ...change,
    };
    this.changes.emit();
  }
}
