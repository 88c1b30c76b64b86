/*
 * Runs the recorder in a rig whose clock, link, engine, speed and sensors the tests move by hand,
 * then checks its snapshot and the log file it wrote. A test typically brings the link up, sets an
 * engine state and lets seconds pass, since drives begin and end through the trip detector's rules
 * on time. Disk and key-value store are shared fakes: a second rig in the same test sees what the
 * first one left behind, which is how restarts are played through.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { fake as disk } from '../platform/files.memory';
import { fake as keyValue } from '../platform/keyValue.memory';
import type { ExchangeRecord } from '../vehicle/elm/exchange';
import type { LinkSnapshot } from '../vehicle/link/linkSnapshot';
import { createRecorderRig, fixAt } from './testing/recorderRig';
import { createTripFiles } from './tripFiles';

// Both fakes live in their modules, so without the reset one test's trips and settings would turn
// up in the next.
beforeEach(() => {
  disk.reset();
  keyValue.reset();
});

/**
 * Sent 40 ms before it was answered, which is where the `tx=` texts and the latency of 40,000 µs
 * below come from.
 */
const exchange = (command: string, rxUs: number, more: Partial<ExchangeRecord> = {}): ExchangeRecord => ({
  command,
  status: 'ok',
  lines: [],
  raw: 'OK\r\n\0>',
  txUs: rxUs - 40_000,
  rxUs,
  ...more,
});

const CAR = { vin: 'JM3TESTCAR0000001', vinSource: 'read', protocol: 'A6' } as LinkSnapshot['vehicle'];

/** A car whose engine starts so many seconds after the ignition, with a note every second. */
async function startCar(secondsToEngine: number) {
  const rig = createRecorderRig();
  rig.link.exchange.emit(exchange('ATZ', rig.now()));
  rig.pass(5);
  rig.setLink({ link: 'polling', vehicle: CAR });
  rig.setEngine('engine-off');
  rig.pass(secondsToEngine, second => rig.recorder.note(`second ${second}`));
  rig.setEngine('engine-running');
  // At once: what lies back half a minute is safe before the first tick.
  const log = await rig.newestLog();
  const startedUs = rig.now();
  rig.pass(1);
  return { rig, startedUs, log };
}

test('a file begins with what led to the drive', async () => {
  const { rig, startedUs, log } = await startCar(20);
  // The log reaches back to the moment the ignition came on, 20 s before the engine. The ATZ
  // exchange came 5 s earlier still and is kept with its distance in time; its NUL character is
  // dropped.
  expect(log.lines).toEqual([
    'info 1: 5.0 s before the log: tx=999960000 ATZ | OK\\r\\n>',
    ...Array.from({ length: 20 }, (_, second) => `info 5: second ${second}`),
  ]);
  expect(log.info).toMatchObject({
    sys_name: 'Vurov',
    start_reason: 'engine',
    adapter_transport: 'none',
    vehicle_vin: CAR!.vin,
    vehicle_vin_source: 'read',
    imu_frame: 'xArbitraryZVertical',
  });
  // The clock reads 07:15:02 when the rig starts, and the ignition comes 5 s later: 07:15:07.
  expect(log.rows('time_sync')).toEqual([
    { timestamp: startedUs - 20e6, utc_us: Date.UTC(2025, 2, 14, 7, 15, 7) * 1000 },
  ]);
  expect(log.rows('trip_event')).toEqual([{ timestamp: startedUs, event: 0, reason: 0 }]);
  expect(log.rows('engine_state').map(row => [row.timestamp, row.state])).toEqual([
    [startedUs, 3],
    [startedUs, 3],
  ]);
  // The name carries the start of the trip, not of the log: 07:15:02 + 5 s + 20 s = 07:15:27.
  expect(rig.recorder.getSnapshot()).toMatchObject({
    state: 'recording',
    current: { startReason: 'engine', durationS: 1 },
    trips: [{ fileName: expect.stringMatching(/^20250314-071527_\w{6}\.ulg$/), complete: false }],
  });
});

test('half a minute before the drive is enough', async () => {
  const { log } = await startCar(50);
  // Of 50 notes only those of the last 30 s remain. The log then begins 55 - 30 = 25 s after the
  // ATZ exchange, as the next line expects.
  expect(log.lines.filter(line => line.includes('second'))).toHaveLength(30);
  expect(log.lines.at(0)).toContain('25.0 s before the log: ');
});

test('between drives nothing is kept of a car that sleeps', async () => {
  const rig = createRecorderRig();
  rig.setLink({ link: 'polling' });
  // The link is up but the engine state is still unknown, so `wantsPreroll` is false and the note
  // is dropped. With the ignition off, it is false again.
  rig.recorder.note('nobody asked');
  rig.setEngine('ignition-off');
  rig.recorder.note('nobody asked');
  rig.link.event.emit({ type: 'probe-failed', tUs: rig.now(), detail: '2 lines', fullDetail: 'NO DATA' });
  rig.pass(3);
  rig.recorder.manualStart();
  rig.pass(1);
  // Unlike the notes, the failed probe is kept, in its full wording. Nothing else came before, so
  // the log begins with the manual start, 3 s after it.
  expect((await rig.newestLog()).lines).toEqual(['error 2: 3.0 s before the log: probe-failed: NO DATA']);
});

test('tells all that was said on the link', async () => {
  const rig = createRecorderRig();
  rig.recorder.manualStart();
  const tUs = rig.now();
  const poll = { pollPid: 13, pollBytes: [50], pollEcu: 0x7e8, pollValue: 50 / 3.6 };
  // The fraction of a microsecond must not reach the log, whose timestamp is expected to be `tUs`
  // exactly.
  rig.link.exchange.emit(exchange('010D1', tUs + 0.4, poll));
  rig.link.exchange.emit(exchange('010D1', tUs, { status: 'timeout', raw: '', pollPid: 13 }));
  rig.link.exchange.emit(exchange('ATRV', tUs, { raw: '12.4V\r>' }));
  rig.link.event.emit({ type: 'link-lost', tUs });
  rig.link.event.emit({ type: 'link-restored', tUs });
  rig.link.frames.emit([
    { id: 1, data: [1], rxUs: tUs },
    { id: 2, data: [2], rxUs: tUs },
  ]);
  rig.recorder.marker();
  rig.setLink({ vehicle: CAR });
  // The same car again with another link state: its VIN must be written once, not with each change
  // of the link.
  rig.setLink({ vehicle: CAR, link: 'polling' });
  rig.pass(1);
  const log = await rig.newestLog();
  const tx = `tx=${tUs - 40_000}`;
  // The answered poll has no text line, since its row in `obd_pid` tells all; the timed-out one
  // has both a line and a row.
  expect(log.lines).toEqual([
    `warning 1: ${tx} 010D1 | `,
    `info 1: ${tx} ATRV | 12.4V\\r>`,
    'info 2: link-lost',
    'info 2: link-restored',
    'info 5: marker',
  ]);
  // Answers shorter than four bytes are padded with zeros, so `n_bytes` tells how many count. A
  // poll without an answer has none, and NaN for its value.
  expect(log.rows('obd_pid')).toMatchObject([
    { timestamp: tUs, latency_us: 40_000, pid: 13, status: 0, n_bytes: 1, data: [50, 0, 0, 0], ecu: 0x7e8 },
    { status: 2, n_bytes: 0, data: [0, 0, 0, 0], ecu: 0, value: Number.NaN },
  ]);
  // In the order of what happened above: start, link lost, link restored, marker.
  expect(log.rows('trip_event').map(row => row.event)).toEqual([0, 2, 3, 4]);
  expect(log.rows('can_frame')).toHaveLength(2);
  expect(log.laterInfo).toEqual([`vehicle_vin: ${CAR!.vin}`, 'vehicle_vin_source: read']);
  expect(log.rows('link_stats')).toMatchObject([
    { speed_hz: 0, latency_p50_ms: Number.NaN, errors: 0, link_state: 6, battery_v: Number.NaN },
  ]);
});

test('a trip says nothing of an adapter that was disconnected', async () => {
  const rig = createRecorderRig();
  const adapter = { name: 'vLinker', transport: 'ble', batteryV: 12 } as LinkSnapshot['adapter'];
  // The snapshot still carries the adapter and car of the last connection; without an active
  // device neither may be credited to this trip.
  rig.setLink({ activeDeviceId: null, adapter, vehicle: CAR });
  rig.recorder.manualStart();
  // Another change of the link during the trip must not bring the old car in either.
  rig.setLink({ lastRpm: null });
  rig.pass(1);
  const log = await rig.newestLog();
  const { adapter_transport: transport, adapter_name: name, vehicle_vin: vin } = log.info;
  expect([transport, name, vin]).toEqual(['none', undefined, undefined]); // the reader skips empty texts
  expect([log.laterInfo, log.rows('link_stats')[0].battery_v]).toEqual([[], Number.NaN]);
  expect(rig.recorder.getSnapshot().trips[0].adapterName).toBeUndefined();
});

test('stopped, it ends the trip and hears nothing more', async () => {
  const rig = createRecorderRig();
  rig.recorder.start(); // once is enough
  rig.recorder.manualStart();
  rig.link.exchange.emit(exchange('ATRV', rig.now()));
  // No second passes after this, so the exchange above reaches the file only if stopping writes
  // out what is pending.
  rig.recorder.stop();
  rig.setLink({ link: 'polling' });
  rig.setEngine('engine-running');
  // One trip in the list proves that the running engine, reported after the stop, began no second
  // one.
  expect(rig.recorder.getSnapshot()).toMatchObject({ current: null, trips: [{ endReason: 'manual' }] });
  expect(rig.sensors.wanted).toBe('');
  expect((await rig.newestLog()).lines).toHaveLength(1);
});

test('a drive ends with its summary, and only its own way counts', async () => {
  const rig = createRecorderRig();
  const fix = (latDeg: number, change = {}) => rig.sensors.gnss.emit(fixAt(rig.now(), latDeg, change));
  fix(49);
  rig.setLink({ link: 'polling', adapter: { name: 'vLinker', transport: 'ble' } as LinkSnapshot['adapter'] });
  rig.setEngine('engine-running');
  expect(rig.sensors.wanted).toBe('gnss imu');
  // On the way the receiver is spoofed to another town and drives about there.
  for (const latDeg of [50, 50.001, 50.002, 46.5, 46.5001, 50.003, 50.004]) {
    fix(latDeg);
    rig.pass(5);
  }
  // A position without a speed is not used: neither the leap to 51 degrees nor the way back from
  // it adds to the distance.
  fix(51, { speedMps: Number.NaN }); // from cells
  rig.pass(5);
  fix(50.005);
  rig.pass(20);
  // 60 s have passed since the start. With the default 300 s of parking the trip lasts 360 s, and
  // 301 s take the clock just past that end.
  rig.setEngine('ignition-off');
  rig.pass(301);
  const { state, current, trips } = rig.recorder.getSnapshot();
  expect([state, current, rig.sensors.wanted]).toEqual(['lingering', null, 'gnss']);
  // A thousandth of a degree of latitude is about 111.2 m. The legs that count are 50 to 50.002
  // (222.4 m), 46.5 to 46.5001 (11.1 m) and 50.003 to 50.004 (111.2 m), together 344.7 m. The
  // leaps between the towns are left out.
  expect(trips).toMatchObject([
    {
      complete: true,
      endReason: 'ignition-off',
      durationS: 360,
      adapterName: 'vLinker',
      endUtcMs: trips[0].startUtcMs + 360_000,
      distanceM: expect.closeTo(344.7, 1),
    },
  ]);
  // The size in the summary must be that of the finished file, end records included.
  expect(trips[0].bytes).toBe(createTripFiles().list()[0].size);
  expect(rig.told()).toEqual(['trip started (engine)', 'trip ended (ignition-off)']);
  const events = (await rig.newestLog()).rows('trip_event');
  expect(events.map(({ event, reason }) => [event, reason])).toEqual([
    [0, 0],
    [1, 0],
  ]);
});

test('a drive is no longer for a phone that slept through its end', () => {
  const rig = createRecorderRig();
  rig.setLink({ link: 'polling' });
  rig.setEngine('engine-running');
  rig.pass(60);
  rig.setEngine('ignition-off');
  rig.sleep(8 * 3600);
  // This event finds the last tick hours old, so the detector first ends the parked trip as of 60
  // + 300 = 360 s, lets the lingering run out, and only then begins the next drive.
  rig.setEngine('engine-running');
  const [next, trip] = rig.recorder.getSnapshot().trips;
  expect(trip).toMatchObject({ durationS: 360, endUtcMs: trip.startUtcMs + 360_000 });
  expect(next.startUtcMs - trip.startUtcMs).toBe(8 * 3600_000 + 60_000);
});

// Positions 0.0001 degrees apart make 99 legs of 11.12 m, 1101 m. Speed alone gives 99 s at 10
// m/s, 990 m. With satellites from second 90 on, 900 m by speed and 9 legs of 11.12 m make 1000 m.
test.each([
  ['satellites', 0, 1101],
  ['satellites at its end only', 90, 1000],
  ['no satellites', 100, 990],
])('a trip with %s is as long after the app was killed as it was before', async (_, seenFromS, lengthM) => {
  const rig = createRecorderRig();
  rig.setLink({ link: 'polling' });
  rig.setEngine('engine-off');
  // The way before the trip stands in the file, too.
  rig.pass(10, second => rig.sensors.gnss.emit(fixAt(rig.now(), 49.999 + second * 0.0001)));
  rig.setEngine('engine-running');
  rig.pass(100, second => {
    const fix = fixAt(rig.now(), 50 + second * 0.0001);
    rig.sensors.gnss.emit(second < seenFromS ? { ...fix, speedMps: Number.NaN } : fix);
    rig.drive(36);
    const poll = { pollPid: 0x0d, pollBytes: [36], pollValue: 10 };
    // The speed has to stand in the file as well, because after the restart the length is worked
    // out from the file alone.
    rig.link.exchange.emit(exchange('010D', rig.now(), poll));
    // The file is read in blocks, which end somewhere in a record.
    rig.recorder.note('x'.repeat(3500));
  });
  const { distanceM } = rig.recorder.getSnapshot().current!;
  expect(distanceM).toBeCloseTo(lengthM, 0);

  // The first recorder is never stopped, so its file has no end and its summary stays incomplete,
  // as after a kill.
  disk.restart();
  const { recorder } = createRecorderRig();
  recorder.refresh();
  await vi.waitFor(() => expect(recorder.getSnapshot().trips[0].distanceM).toBeCloseTo(distanceM, 0));
});

// The last sign of life must follow the changed clock. By the old clock it would lie almost a day
// in the future, and the recording would not be resumed.
test('a recording by hand goes on after a restart although the clock was set back a day', () => {
  const dayMs = 24 * 3600_000;
  const startMs = Date.UTC(2025, 2, 14);
  const first = createRecorderRig({ startMs });
  first.recorder.manualStart();
  first.pass(60);
  first.setClock(-dayMs);
  first.pass(60);
  disk.restart();
  const { recorder } = createRecorderRig({ startMs: startMs - dayMs + 180_000 });
  recorder.resumeManual();
  expect(recorder.getSnapshot().state).toBe('recording');
});

// The second column is the note expected in the new log, or null where nothing is resumed: 661 s
// is too long ago, and -60 puts the last mark in the future. A resumed recording is a new trip
// beside the cut one, hence 2.
test.each([
  [240, 'resumed: the app ended without stopping it, last seen recording 240 s ago', 2],
  [661, null, 1],
  [-60, null, 1],
])('a recording by hand cut off %i s ago', async (seconds, note, trips) => {
  const first = createRecorderRig();
  first.recorder.manualStart();
  first.pass(45);
  disk.restart();
  // The mark is written every 30 s.
  const startMs = Date.UTC(2025, 2, 14, 7, 15, 32 + seconds);
  const rig = createRecorderRig({ startMs });
  rig.recorder.resumeManual();
  expect(rig.recorder.getSnapshot().trips).toHaveLength(trips);
  // The cut trip never got its end, and the resumed one is still being recorded.
  expect(rig.recorder.getSnapshot().trips.every(trip => !trip.complete)).toBe(true);
  rig.pass(1);
  if (note) expect((await rig.newestLog()).lines).toEqual([`info 5: manual recording ${note}`]);
  // Stopping by hand must also clear the mark, or the next call would resume a recording that the
  // user has ended.
  rig.recorder.manualStop();
  rig.recorder.resumeManual();
  expect(rig.recorder.getSnapshot().current).toBeNull();
});

test('a full disk ends the recording and says so', async () => {
  const rig = createRecorderRig();
  rig.recorder.manualStart();
  rig.pass(2, () => rig.recorder.note('fits'));
  // 200 bytes are fewer than one of the following notes, so the next write fails in the middle of
  // the trip.
  disk.setFreeBytes(200);
  rig.pass(3, () => rig.recorder.note('x'.repeat(1000)));
  expect(rig.recorder.getSnapshot()).toMatchObject({
    state: 'lingering',
    current: null,
    lastError: 'no space left on the device',
    trips: [{ complete: true, endReason: 'manual' }],
  });
  expect(rig.told()).toContain('recorder error: no space left on the device');
  // The notes that failed to fit leave no broken record behind; what was written before stays
  // readable.
  expect((await rig.newestLog()).lines).toEqual(['info 5: fits', 'info 5: fits']);

  // The detector takes the drive as begun although no file can be opened, so the state is
  // 'recording' while `current` is null. This time the check for free space refuses, before any
  // write.
  rig.recorder.manualStart();
  expect(rig.recorder.getSnapshot()).toMatchObject({
    state: 'recording',
    current: null,
    lastError: 'not enough free space (< 200 MB)',
  });
  // The detector ignores a manual start while a trip is open, so the one without a file has to be
  // ended first.
  rig.recorder.manualStop();
  disk.setFreeBytes(2 ** 30);
  rig.recorder.manualStart();
  expect(rig.recorder.getSnapshot()).toMatchObject({ current: { startReason: 'manual' }, lastError: null });
});

test('a drive that found the disk full is recorded once there is room', async () => {
  const rig = createRecorderRig();
  disk.setFreeBytes(1000);
  rig.setLink({ link: 'polling' });
  rig.setEngine('engine-running');
  rig.pass(90);
  expect(rig.recorder.getSnapshot()).toMatchObject({ state: 'recording', current: null });
  disk.setFreeBytes(2 ** 30);
  rig.pass(60);
  expect(rig.recorder.getSnapshot()).toMatchObject({ current: { startReason: 'engine' }, lastError: null });
  rig.setEngine('ignition-off');
  rig.pass(400);
  const { trips } = rig.recorder.getSnapshot();
  // The drive ends at 90 + 60 + 300 = 450 s. A length of 330 s means that the file was begun at
  // 120 s: the recorder tries again once a minute, and the tries at 0 and 60 s found no room.
  expect(trips).toMatchObject([{ complete: true, durationS: 330 }]);
});

test('a disk that fills up on the way gets one new file a minute', () => {
  const files = createTripFiles();
  const create = (name: string) => {
    // Each new file gets 5000 bytes of its own and is full after a few notes. Without a pause
    // between tries, 600 s would give far more than ten files.
    let left = 5000;
    const write = (bytes: Uint8Array) => {
      left -= bytes.length;
      if (left < 0) throw new Error('no space left on the device');
    };
    return { ...files.create(name), write };
  };
  const rig = createRecorderRig({ files: { ...files, create } });
  rig.setLink({ link: 'polling' });
  rig.setEngine('engine-running');
  rig.pass(600, () => {
    rig.drive(50);
    rig.recorder.note('x'.repeat(1000));
  });
  expect(rig.recorder.getSnapshot()).toMatchObject({ lastError: 'no space left on the device' });
  expect(rig.recorder.getSnapshot().trips.length).toBeLessThanOrEqual(10);
});

test('a store that takes nothing costs neither the drive nor its end', () => {
  const rig = createRecorderRig();
  // Only the store of small values fails here; the trip file is still written, and the list in
  // memory must show the trip as complete.
  keyValue.failWrites(new Error('no space left on the device'));
  rig.setLink({ link: 'polling' });
  rig.setEngine('engine-running');
  rig.pass(2);
  rig.recorder.manualStop();
  expect(rig.recorder.getSnapshot()).toMatchObject({ state: 'lingering', trips: [{ complete: true }] });
});

test('a disk that turns out full after the page has gone on ends the trip', async () => {
  const trips = createTripFiles();
  // The rejection is heard only after `pass` has returned, when the recorder has already gone on
  // as if the bytes were written.
  const writeSoon = () => Promise.reject(new Error('no space left on the device'));
  const files = { ...trips, create: (name: string) => ({ ...trips.create(name), writeSoon }) };
  const rig = createRecorderRig({ files });
  rig.recorder.manualStart();
  rig.pass(2);
  await vi.waitUntil(() => rig.recorder.getSnapshot().current === null);
  const [{ size }] = trips.list();
  expect(rig.recorder.getSnapshot()).toMatchObject({
    lastError: 'no space left on the device',
    trips: [{ complete: true, bytes: size }],
  });
});

test('a file that cannot be begun is let go of', () => {
  const close = vi.fn();
  const write = () => {
    throw new Error('no space left on the device');
  };
  // Opening succeeds and the first write throws, so there is an open file but no trip yet; only a
  // `close` at that point frees it.
  const files = { ...createTripFiles(), create: () => ({ uri: '', write, close }) };
  const rig = createRecorderRig({ files });
  rig.recorder.manualStart();
  expect(close).toHaveBeenCalledOnce();
  expect(rig.recorder.getSnapshot()).toMatchObject({ state: 'recording', current: null, trips: [] });
  // The detector was never told of the failure and still has an open trip, which must end as
  // usual.
  rig.recorder.manualStop();
  expect(rig.recorder.getSnapshot().state).toBe('lingering');
});

test('the trip being recorded is neither packed nor deleted', async () => {
  const rig = createRecorderRig();
  rig.recorder.manualStart();
  // The only trip is the one being recorded, so there is nothing to pack.
  expect(await rig.recorder.archiveAll()).toBeNull();
  rig.recorder.manualStop();
  rig.pass(1);
  rig.recorder.manualStart();
  const { trips, current } = rig.recorder.getSnapshot();
  // Both calls must share one packing: a second run of `archive` would delete the folder that the
  // first is still writing to.
  const [first, second] = await Promise.all([rig.recorder.archiveAll(), rig.recorder.archiveAll()]);
  expect(first).toMatch(/zel-trips-20250314-071503\.zip$/);
  expect(second).toBe(first);
  rig.recorder.deleteTrip(current!.id);
  rig.recorder.deleteAll();
  expect(rig.recorder.getSnapshot().trips).toEqual([trips[0]]);
  // The finished trip's file goes at once, being the first in the queue; what remains is the file
  // still being written.
  expect(createTripFiles().list()).toHaveLength(1);
});

test('settings outlast the app and rule the detector at once', () => {
  keyValue.reset();
  createRecorderRig().recorder.updateSettings({ parkedTimeoutMin: 1 });
  const rig = createRecorderRig();
  expect(rig.recorder.getSnapshot().settings).toEqual({
    parkedTimeoutMin: 1,
    linkTimeoutMin: 2,
    lingerMin: 15,
    storageLimitGb: 1,
  });
  rig.setLink({ link: 'polling' });
  rig.setEngine('engine-running');
  rig.setEngine('ignition-off');
  // 70 s are past the new limit of one minute, but far from the default of five.
  rig.pass(70);
  expect(rig.recorder.getSnapshot().state).toBe('lingering');
  // With no time to linger, the very next tick ends the wait; the link is still up, so the state
  // becomes 'armed' rather than 'idle'.
  rig.recorder.updateSettings({ lingerMin: 0 });
  rig.pass(1);
  expect(rig.recorder.getSnapshot().state).toBe('armed');
});
