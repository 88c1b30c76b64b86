/*
 * Runs a real `TripRecorder` on made-up inputs. Tests speak through the emitters in `link` and
 * `sensors`, which the recorder listens to, and move time with `pass` or `sleep`; no timer runs by
 * itself. The clocks, the link snapshot and the recorder's tick are variables shared by the
 * closures below, so what a test changes is what the recorder reads next. The recorder is already
 * started when the rig is returned, and `newestLog` reads back what it wrote.
 */
import type { EngineState } from '../../nav/mapmatch/inputs';
import { Emitter } from '../../platform/emitter';
import * as platformFiles from '../../platform/files';
import { type KvStore, kvStore } from '../../platform/kvStore';
import type { ExchangeRecord } from '../../vehicle/elm/exchange';
import type { LinkEvent, LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import type { CanFrame, CanWindow } from '../../vehicle/monitor/frames';
import type { SpeedSample } from '../../vehicle/obd/samples';
import type { GnssRecord, ImuBatch } from '../../vehicle/sensors/sensorRecords';
import { createTripFiles, type TripFiles } from '../tripFiles';
import { TripRecorder } from '../tripRecorder';
import { readLog } from './readLog';

const QUIET_LINK = {
  link: 'idle',
  activeDeviceId: 'test',
  engine: 'unknown',
  adapter: null,
  vehicle: null,
  stats: null,
};

/** A recorder between a link and sensors that say what the test says, on a clock that the test moves. */
export function createRecorderRig({
  files = createTripFiles(),
  store = kvStore,
  startMs = Date.UTC(2025, 2, 14, 7, 15, 2),
}: {
  files?: TripFiles;
  store?: KvStore;
  startMs?: number;
} = {}) {
  let nowUs = 1_000_000_000;
  let clockMs = startMs;
  let snapshot = QUIET_LINK as unknown as LinkSnapshot;
  let tick = () => {};
  const changes = new Emitter<[]>();
  const link = {
    engine: new Emitter<[EngineState, number]>(),
    speed: new Emitter<[SpeedSample]>(),
    exchange: new Emitter<[ExchangeRecord]>(),
    event: new Emitter<[LinkEvent]>(),
    frames: new Emitter<[CanFrame[]]>(),
    window: new Emitter<[CanWindow]>(),
  };
  const sensors = { gnss: new Emitter<[GnssRecord]>(), imu: new Emitter<[ImuBatch]>(), wanted: '' };
  const told: string[] = [];

  const recorder = new TripRecorder({
    link: {
      getSnapshot: () => snapshot,
      subscribe: listener => changes.on(listener),
      onEngineState: listener => link.engine.on(listener),
      onSpeed: listener => link.speed.on(listener),
      onExchange: listener => link.exchange.on(listener),
      onLinkEvent: listener => link.event.on(listener),
      onCanFrames: listener => link.frames.on(listener),
      onCanWindow: listener => link.window.on(listener),
    },
    sensors: {
      ...sensors,
      // Written to the outer object, because the spread above hands the recorder only a copy of
      // the string. Wanting both gives 'gnss imu', wanting neither an empty string.
      want: (gnss, imu) => {
        sensors.wanted = [gnss && 'gnss', imu && 'imu'].filter(Boolean).join(' ');
      },
    },
    files,
    store,
    nowUs: () => nowUs,
    // The record clock starts at 1,000,000,000 us, which is 1,000,000 ms, so this begins at
    // exactly `startMs`. It then advances with `nowUs`, and `setClock` shifts it alone.
    wallMs: () => clockMs + nowUs / 1000 - 1_000_000,
    appInfo: () => ({ sys_name: 'Vurov' }),
    // The interval is ignored: the callback is kept for `pass` to call once a second. There is
    // room for one, so a later registration replaces the earlier, and cancelling puts an empty
    // function in its place.
    every: (_, run) => {
      tick = run;
      return () => {
        tick = () => {};
      };
    },
  });
  // Subscribed before `start`, so that lines told while starting are caught too.
  recorder.events.on(line => told.push(line));
  recorder.start();

  return {
    recorder,
    link,
    sensors,
    /** The recorder's lines since the last call. */
    told: () => told.splice(0),
    now: () => nowUs,
    /** Moves the phone's clock, which is not that of the records. */
    setClock(byMs: number) {
      clockMs += byMs;
    },
    /** Lets seconds pass, with a tick after each and whatever happens in it. */
    pass(seconds: number, during: (second: number) => void = () => {}) {
      for (let second = 0; second < seconds; second++) {
        // Runs before the clock moves: what happens in a second bears the time of its beginning,
        // and the tick sees its end.
        during(second);
        nowUs += 1_000_000;
        tick();
      }
    },
    /** The phone sleeps: nothing ticks. */
    sleep(seconds: number) {
      nowUs += seconds * 1_000_000;
    },
    // A shallow merge: a new `adapter` or `vehicle` replaces the old one whole. An engine state
    // set here reaches the snapshot but not the `onEngineState` listeners; `setEngine` tells both.
    setLink(change: Partial<LinkSnapshot>) {
      snapshot = { ...snapshot, ...change };
      changes.emit();
    },
    setEngine(engine: EngineState) {
      // Set before emitting, so that a listener asking for the snapshot finds the new state.
      snapshot = { ...snapshot, engine };
      link.engine.emit(engine, nowUs);
      changes.emit();
    },
    // 36 km/h is sent as 10 m/s, with no delay between asking and answer.
    drive: (kph: number) => {
      const sample = { txUs: nowUs, rxUs: nowUs, tUs: nowUs, speedMps: kph / 3.6, raw: kph };
      link.speed.emit(sample);
    },
    /** The file of the newest trip, as another program reads it. */
    newestLog() {
      // Opened through the platform's files, not through the `files` option.
      const file = platformFiles.openRead(recorder.tripUri(recorder.getSnapshot().trips[0]));
      return readLog(file.read(0, file.size));
    },
  };
}

export type RecorderRig = ReturnType<typeof createRecorderRig>;

/**
 * By default a fix that passes as one by satellites, at 10 m/s and 5 m; `change` is spread last
 * and so wins over each default.
 */
export function fixAt(timestampUs: number, latDeg: number, change: Partial<GnssRecord> = {}): GnssRecord {
  return {
    timestampUs,
    utcUs: 0,
    latDeg,
    lonDeg: 30.5,
    altMslM: Number.NaN,
    altEllipsoidM: Number.NaN,
    hAccM: 5,
    vAccM: Number.NaN,
    speedMps: 10,
    speedAccMps: Number.NaN,
    courseRad: Number.NaN,
    courseAccRad: Number.NaN,
    deliveryDelayUs: 0,
    flags: 0,
    ...change,
  };
}
