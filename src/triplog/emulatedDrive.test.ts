/*
 * Plays a whole drive through the recorder and reads the finished file back. An emulated adapter,
 * a fake phone and a precomputed navigator run feed it in steps of half a second on a simulated
 * clock. Listeners of the test's own collect the same events in parallel, and the end compares the
 * two record by record. The order matters: connect, wait for the trip to start, drive, switch the
 * ignition off, and only then read.
 */
import { expect, test, vi } from 'vitest';
import { Elm327Emulator } from '../devtools/emulator/adapter';
import { STN_PROFILE } from '../devtools/emulator/emulatorProfiles';
import { createLinkRig } from '../devtools/emulator/linkRig';
import { MAZDA_BROADCAST, mazdaFrame } from '../devtools/emulator/mazdaFrames';
import type { NavInput } from '../nav/mapmatch/host/navigatorHost';
import type { NavigatorSnapshot } from '../nav/mapmatch/host/snapshot';
import { followHere, sampleDrive } from '../nav/mapmatch/host/testing/sampleDrive';
import * as files from '../platform/files';
import { kvStore } from '../platform/kvStore';
import { fake as phone } from '../platform/modules/sensorCapture.memory';
import type { ExchangeRecord } from '../vehicle/elm/exchange';
import type { CanFrame } from '../vehicle/monitor/frames';
import type { GnssRecord, MotionRow } from '../vehicle/sensors/sensorRecords';
import { SensorService } from '../vehicle/sensors/service';
import type { NavEstimateRow } from './rows';
import { readLog } from './testing/readLog';
import { createTripFiles } from './tripFiles';
import { TripRecorder } from './tripRecorder';

// A turn of the in-memory platform takes a millisecond, and a simulated drive takes thousands.
vi.mock(import('../platform/clock'), async importClock => ({
  ...(await importClock()),
  // Keeps the contract of the clock it replaces: it takes a callback and gives back a function
  // that cancels it.
  nextTurn: run => {
    const turn = setImmediate(run);
    return () => clearImmediate(turn);
  },
}));

/** Adapter, phone and navigator of one car, and a recorder that listens to them all. */
function createCar() {
  // Assigned only when the rig calls its factory, so createCar hands out a getter instead of the
  // value.
  let adapter!: Elm327Emulator;
  const rig = createLinkRig([{ id: 'test', transport: 'ble', name: 'OBD' }], (_, time) => {
    adapter = new Elm327Emulator(time, { ...STN_PROFILE, broadcast: MAZDA_BROADCAST });
    // Speed is read anew at each call, so broadcast frames follow what report sets on the vehicle.
    adapter.setBroadcastSource(id => mazdaFrame(id, { speedKph: adapter.vehicle.speedKph, yawRad: 0 }));
    return adapter;
  });
  const { time, link } = rig;
  const sensors = new SensorService();
  const recorder = new TripRecorder({
    link,
    sensors,
    files: createTripFiles(),
    store: kvStore,
    appInfo: () => ({ sys_name: 'Vurov' }),
    nowUs: time.nowUs,
    wallMs: time.nowMs,
    every: time.every,
  });
  recorder.start();
  return { ...rig, sensors, recorder, adapter: () => adapter };
}

/** The phone and the car report one half second of a simulated drive. */
function report(inputs: NavInput[], shiftUs: number, adapter: Elm327Emulator): void {
  // Motion samples are gathered into one flat list, sample after sample, and go out as a single
  // batch after the loop. Fixes are emitted one at a time as they come.
  const motion: number[] = [];
  for (const input of inputs) {
    // One shift for the whole drive moves it onto the simulated clock and keeps the spacing of its
    // inputs.
    const tUs = input.tUs + shiftUs;
    if ('obd' in input) adapter.setVehicle({ rpm: 1800, speedKph: input.obd.rawKph });
    if ('fix' in input) {
      const { lat, lon, hAccM, speedMps: speed, courseRad } = input.fix;
      phone.emit('onGnss', {
        tUs,
        utcUs: 1.7e15 + tUs,
        deliveryDelayUs: 0,
        lat,
        lon,
        hAcc: hAccM,
        speed,
        courseRad,
      });
    }
    if ('imu' in input) {
      const { gyro, userAccel, gravity } = input.imu;
      motion.push(tUs, ...gyro, ...userAccel, ...gravity, 1, 0, 0, 0);
    }
  }
  phone.emit('onImuBatch', { motion, gyro: [], accel: [] });
}

function estimateRow(
  { estimate, mode, trust }: NavigatorSnapshot,
  timestampUs: number,
): NavEstimateRow | null {
  // Before the navigator has a position there is nothing to record, and the drive loop skips that
  // step.
  if (!estimate) return null;
  const { lat, lon, accuracyM, speedMps = Number.NaN } = estimate;
  // Only an estimate in mode 'dr' carries a heading; NaN stands for an unknown one, as it does for
  // a missing speed.
  const { headingRad, headingSigmaRad } =
    estimate.mode === 'dr' ? estimate : { headingRad: Number.NaN, headingSigmaRad: Number.NaN };
  // Of these the test later compares the time, latitude and accuracy. Several others are fixed
  // fillers that the snapshot isn't asked for.
  return {
    timestampUs,
    latDeg: lat,
    lonDeg: lon,
    accuracyM,
    headingRad,
    headingSigmaRad,
    speedMps,
    speedScale: 1,
    gnssLagS: 0,
    behindUs: 0,
    mode,
    source: 'dr',
    trust,
    parkedPose: 'none',
  };
}

test('a drive leaves a file in which another program finds all that was said', async () => {
  const { link, time, reach, sensors, recorder, adapter } = createCar();
  const said = {
    exchanges: [] as ExchangeRecord[],
    frames: [] as CanFrame[],
    fixes: [] as GnssRecord[],
    motion: [] as MotionRow[],
    estimates: [] as NavEstimateRow[],
  };
  // Collecting starts with the trip, since what was said before it need not be in the file.
  recorder.tripStarted.on(() => {
    link.onExchange(exchange => said.exchanges.push(exchange));
    link.onCanFrames(frames => said.frames.push(...frames));
    sensors.gnss.on(fix => said.fixes.push(fix));
    sensors.imu.on(({ motion }) => said.motion.push(...motion));
  });

  // Not awaited: the connection comes about only while the simulated time moves on, which the next
  // waits see to.
  void link.connect('test');
  link.setCanShadow(MAZDA_BROADCAST.map(({ id }) => id));
  await reach('polling');
  await time.until(() => recorder.getSnapshot().current !== null, 60_000, 'the trip');
  const batches = sampleDrive();
  const followed = followHere(batches);
  // If the sample begins at 5 s and the clock stands at 65 s, 60 s are added to every input.
  const shiftUs = time.nowUs() - batches[0][0].tUs;
  for (const [i, inputs] of batches.entries()) {
    // Time passes first, so the inputs of a half second are reported at its end.
    await time.run(500);
    report(inputs, shiftUs, adapter());
    const row = estimateRow(followed[i].snapshot, time.nowUs());
    if (!row) continue;
    said.estimates.push(row);
    recorder.navEstimate(row);
  }
  // The listeners stay attached and go on collecting after the drive. The copy holds what was said
  // up to here, which the file must contain in full.
  const saidOnTheRoad = structuredClone(said);
  adapter().setVehicle({ ignition: false, rpm: 0, speedKph: 0 });
  await time.until(() => recorder.getSnapshot().state === 'lingering', 600_000, 'the end of the trip');

  const [trip] = recorder.getSnapshot().trips;
  expect(trip).toMatchObject({ startReason: 'engine', endReason: 'ignition-off', complete: true });
  expect(trip.distanceM).toBeGreaterThan(400);

  const file = files.openRead(recorder.tripUri(trip));
  const log = await readLog(file.read(0, file.size));
  expect(log.info).toMatchObject({ vehicle_vin: STN_PROFILE.vin, adapter_name: 'OBD', obd_protocol: '6' });

  const { exchanges, frames, fixes, motion, estimates } = saidOnTheRoad;
  /** The rows from the first one said after the start on. */
  const since = (record: string, firstUs: number, count: number) => {
    // The log may hold rows from before the first collected one and from after the copy, so only a
    // stretch of the expected length is taken. Log times are whole microseconds, hence the
    // rounding. A first row that isn't found gives -1 and leaves at most one row, which fails the
    // comparison.
    const rows = log.rows(record);
    const first = rows.findIndex(row => row.timestamp === Math.round(firstUs));
    return rows.slice(first, first + count);
  };
  const polls = exchanges.filter(({ pollPid }) => pollPid !== undefined);
  // The minimum counts keep the comparisons from passing on an almost empty drive.
  expect(polls.length).toBeGreaterThan(200);
  // The value comes back with the precision of a 32-bit float: 0.1 reads as 0.10000000149011612.
  // Math.fround brings the expected number to the same precision.
  expect(
    since('obd_pid', polls[0].rxUs, polls.length).map(row => [row.timestamp, row.pid, row.value]),
  ).toEqual(
    polls.map(({ rxUs, pollPid, pollValue }) => [Math.round(rxUs), pollPid, Math.fround(pollValue!)]),
  );
  expect(frames.length).toBeGreaterThan(5000);
  expect(since('can_frame', frames[0].rxUs, frames.length)).toEqual(
    frames.map(({ id, data, rxUs }) => ({ timestamp: Math.round(rxUs), id, len: 8, data })),
  );
  // Compared as a whole table: the fake phone emits only inside the drive loop, so there are no
  // rows before or after it. Latitude and longitude must return with their full precision, so they
  // aren't rounded.
  expect(log.rows('gnss').map(row => [row.timestamp, row.lat_deg, row.lon_deg])).toEqual(
    fixes.map(({ timestampUs, latDeg, lonDeg }) => [timestampUs, latDeg, lonDeg]),
  );
  expect(motion.length).toBeGreaterThan(10_000);
  expect(log.rows('imu_motion').map(row => [row.timestamp, row.gyro_rad_s])).toEqual(
    motion.map(({ timestampUs, gyro }) => [timestampUs, gyro.map(Math.fround)]),
  );
  expect(log.rows('nav_estimate').map(row => [row.timestamp, row.lat_deg, row.accuracy_m])).toEqual(
    estimates.map(({ timestampUs, latDeg, accuracyM }) => [timestampUs, latDeg, Math.fround(accuracyM)]),
  );
  const started = log.rows('trip_event')[0].timestamp as number;
  const seconds = Math.round((log.lastUs - started) / 1e6);
  // About one row a second. A precision of -1 accepts a difference below 5, so 60 seconds allow 56
  // to 64 rows.
  expect(log.rows('link_stats').length).toBeCloseTo(seconds, -1);
});
