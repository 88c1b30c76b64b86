/*
 * Drives the app's real services as a whole, on an emulated phone and under fake time, and looks
 * at what they record, keep and report. Each test begins with a new phone; the first getRuntime
 * call builds the services, and pass then moves the clock so that connections, timers and
 * recordings get on. After restartApp the services have to be asked for again, since those from
 * before belong to the ended run. Two tests stand apart: one provides a build that throws, the
 * other feeds a link reporter by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlatformError } from '../../platform/errors';
import * as files from '../../platform/files';
import { setText, fake as texts } from '../../platform/keyValue.memory';
import { fake as reports } from '../../platform/reports.memory';
import { readLog } from '../../triplog/testing/readLog';
import type { TripRecorder } from '../../triplog/tripRecorder';
import { firmwareNoticeDue, markFirmwareAsked } from '../../vehicle/adapters/firmware';
import { addStopWithUndo, tripUndo } from '../navigation/tripUndo';
import { type AppRuntime, getRuntime, provideRuntime } from './appRuntime';
import { linkReporter } from './linkReports';
import { newPhone, plugInKnownAdapter, restartApp } from './testing/emulatedDevice';

beforeEach(() => {
  // Time is faked before the phone is set up, so that no timer begun there runs on the real clock.
  vi.useFakeTimers({ now: Date.UTC(2026, 2, 14, 8) });
  newPhone();
});
afterEach(() => vi.useRealTimers());

/**
 * The async form also lets promises settle between timers, which a connection made of many awaited
 * steps needs.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(1000 * seconds);

function newestLog(recorder: TripRecorder) {
  // Trips are listed newest first, so index 0 is the one recorded last.
  const file = files.openRead(recorder.tripUri(recorder.getSnapshot().trips[0]));
  return readLog(file.read(0, file.size));
}

test('a drive with an emulated car is recorded, with all that the services have to say', async () => {
  const { link, recorder, setDevSettings, setCarScreen } = getRuntime();
  setDevSettings({ showEmulators: true, wheelYaw: false });
  link.startDiscovery();
  // Not awaited: the connection gets on only while pass moves the clock, so waiting for it here
  // would hang the test.
  void link.connect('emulator:stn');
  await pass(40);
  setCarScreen(true);
  // The second call changes nothing and must leave no second line in the log, as checked below.
  setCarScreen(true);
  expect(recorder.getSnapshot().state).toBe('recording');
  await link.disconnect();
  // Three minutes after the link has gone the trip is still held open, 'lingering' rather than
  // ended.
  await pass(180);
  expect(recorder.getSnapshot().state).toBe('lingering');

  const { info, lines, rows } = await newestLog(recorder);
  expect(info).toMatchObject({
    sys_name: 'Vurov',
    can_primary: 'on',
    nav_phone_only: 'off',
    nav_wheel_yaw: 'off',
    nav_wheel_exact: 'on',
  });
  expect(lines.filter(line => line.includes('car screen'))).toEqual([
    expect.stringContaining('car screen on'),
  ]);
  expect(rows('app_stats').length).toBeGreaterThan(10);
});

test('old trips make room for new ones, a little after a trip has ended', async () => {
  const { recorder } = getRuntime();
  const record = async () => {
    recorder.manualStart();
    await pass(2);
    recorder.manualStop();
  };
  const ids = () => recorder.getSnapshot().trips.map(({ id }) => id);
  await record();
  await record();
  const [second, first] = ids();
  // The limit is just the size of the newest trip, in units of 1e9 bytes: 5000 bytes give
  // 0.000005. That trip fits alone, but not both.
  recorder.updateSettings({ storageLimitGb: recorder.getSnapshot().trips[0].bytes / 1e9 });
  // Nothing goes at once: the older trip is still listed here and gone only after the 4 seconds
  // below.
  expect(ids()).toEqual([second, first]);
  await pass(4);
  expect(ids()).toEqual([second]);
  await record();
  expect(ids()).toHaveLength(2);
  await pass(4);
  expect(ids()).not.toContain(second);
});

test('trips packed for sharing take no second room once the app has ended', async () => {
  getRuntime().recorder.manualStart();
  await pass(2);
  getRuntime().recorder.manualStop();
  const packed = getRuntime().recorder.archiveAll();
  await pass(1);
  const archive = await packed;
  expect(files.exists(archive!)).toBe(true);
  restartApp();
  // The old archive is removed while the services are built, so getRuntime has to come before the
  // look at the file.
  expect(getRuntime().recorder.getSnapshot().trips).toHaveLength(1);
  expect(files.exists(archive!)).toBe(false);
});

test('a recording by hand and its settings outlast the end of the app', async () => {
  getRuntime().recorder.manualStart();
  getRuntime().setDevSettings({ phoneOnly: true });
  await pass(60);
  // There is no manualStop before this: the recording is cut off, and the next getRuntime has to
  // take it up again as one begun by hand.
  restartApp();
  const { recorder, getDevSettings } = getRuntime();
  expect(recorder.getSnapshot()).toMatchObject({ state: 'recording', current: { startReason: 'manual' } });
  expect(getDevSettings().phoneOnly).toBe(true);
  expect((await newestLog(recorder)).info).toMatchObject({ nav_phone_only: 'on' });
});

const VIN = 'JM3TESTCAR0000001';
const STORED_KEYS = [
  'cars',
  'canShadowFrozeDriving',
  'canAutoIds',
  'canAutoNone',
  'canProbation',
  'canProbationReported',
  'canDiscovery',
  'canDiscoveryReported',
  'canWheelOrder',
].map(name => `vehicleLink.${name}`);
// These keys are stored under their full names, so they are added after the prefix has been put on
// the others: 'cars' became 'vehicleLink.cars', but 'trips.index' stays as it is.
STORED_KEYS.push(...['trips.index', 'trips.settings', 'trips.manual', 'trip-upload', 'route.active']);
STORED_KEYS.push(...['nav.calibration', 'nav.parkedPoses', 'nav.parkedPose', 'nav.manualPosition']);

// All five values are valid JSON of a wrong shape, so parsing succeeds and it is the readers' own
// checks that must cope. The last two have a VIN as their key, with a number or an empty object
// where a car's data would be.
test.each(['{"a":1}', '[{"id":5}]', '"v2"', `{"${VIN}":5}`, `{"${VIN}":{}}`])(
  'the app starts and records a drive with %s under every key that it reads',
  async stored => {
    const failures = vi.spyOn(console, 'error');
    // The texts must be in place before the first getRuntime, because services read their stored
    // state as they start.
    for (const key of STORED_KEYS) setText(key, stored);
    plugInKnownAdapter();
    void getRuntime().link.connect('ble:OBDII');
    await pass(40);
    const { link, recorder } = getRuntime();
    expect([link.getSnapshot().link, recorder.getSnapshot().state]).toEqual(['polling', 'recording']);
    expect(failures.mock.calls).toEqual([]);
    failures.mockRestore();
  },
);

test('with a full disk the car still tells its speed, and its maker is told of once', async () => {
  plugInKnownAdapter();
  texts.failWrites(new PlatformError('space', 'full'));
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  const { link } = getRuntime();
  void link.connect('ble:OBDII');
  await pass(40);
  expect(link.getSnapshot()).toMatchObject({
    link: 'polling',
    lastSpeed: { raw: 50 },
    vehicle: { vinSource: 'read' },
    devices: [{ rank: 'remembered' }],
  });
  // This mark cannot be written to the full disk either, yet the notice must not come due again.
  markFirmwareAsked('ble:OBDLink');
  expect(firmwareNoticeDue({ deviceId: 'ble:OBDLink', name: 'OBDLink' })).toBeNull();
  warned.mockRestore();
});

test('a stop that was taken out of the route is no longer offered to be taken back', () => {
  const { routes } = getRuntime();
  const place = { lat: 46.48, lon: 30.72 };
  routes.start(place);
  addStopWithUndo(routes, place);
  const { stopKey } = tripUndo.getSnapshot()!;
  // The stop is removed through the route service, not through the undo. The offer goes because
  // tripUndo follows the stops in each route snapshot.
  routes.removeStop(stopKey!);
  expect(tripUndo.getSnapshot()).toBeNull();
});

test('services that failed to start are not started twice', () => {
  const build = vi.fn((): AppRuntime => {
    throw new Error('no adapter module');
  });
  // This replaces the provider that the test began with and forgets what was built from it.
  provideRuntime(build);
  expect(getRuntime).toThrow('no adapter module');
  expect(getRuntime).toThrow('no adapter module');
  expect(build).toHaveBeenCalledOnce();
});

test('developers hear what kept the adapter from connecting, and of Bluetooth that is off only once', () => {
  const error = { code: 'bluetooth-off' };
  const snapshot = { adapter: { name: 'OBDII', chip: 'STN2120' }, vehicle: null, error };
  // One reporter serves all the checks below, since it has to remember that Bluetooth was already
  // reported.
  const report = linkReporter({ getSnapshot: () => snapshot as never });
  const messagesOf = (type: string, detail?: string) => {
    // Only the collected calls are emptied, not the reporter's memory, so each result holds the
    // messages of one event alone.
    reports.reset();
    report({ type, tUs: 0, detail });
    return reports.calls.filter(([call]) => call !== 'breadcrumb').map(([, text]) => text);
  };
  expect(messagesOf('error', 'Bluetooth is off')).toEqual(['vehicle-link error: Bluetooth is off']);
  expect(messagesOf('error', 'Bluetooth is off')).toEqual([]);
  // A failed probe that is followed by another try is no news yet; the same failure without ',
  // reconnecting' is reported.
  expect(messagesOf('probe-failed', 'ATI: silent, reconnecting')).toEqual([]);
  expect(messagesOf('probe-failed', 'ATI: silent')).toEqual(['vehicle-link probe-failed: ATI: silent']);
  expect(messagesOf('vin', 'not read after 5 tries')).toEqual(['vin not read after 5 tries']);
  expect(messagesOf('vin', 'read')).toEqual([]);
});
