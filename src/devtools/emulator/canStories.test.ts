/*
 * Runs the vehicle link against the emulated adapter and checks that listening to the CAN bus and
 * polling for speed get along. `listen` brings a rig to the point where the bus is being heard; a
 * test then disturbs the adapter, the car or the link, lets time pass with `time.run` and compares
 * the link's snapshot and notes with what is expected. The notes from `told` and `toldOfCan` are
 * used up by reading, so some tests call them once just to start from an empty list. CAN speeds
 * are pushed by the tests themselves, since hearing frames alone produces none here.
 */
import { expect, test } from 'vitest';
import type { LinkEvent } from '../../vehicle/link/linkSnapshot';
import type { CanWindow } from '../../vehicle/monitor/frames';
import type { Elm327Emulator } from './adapter';
import { type BroadcastMessage, type EmulatorProfile, STN_PROFILE } from './emulatorProfiles';
import { type AdapterClass, driveWith } from './linkRig';
import { MAZDA_BROADCAST } from './mazdaFrames';
import { RadioAdapter } from './radioAdapter';

const STN_ON_CAN = { ...STN_PROFILE, broadcast: MAZDA_BROADCAST };
const IDS = MAZDA_BROADCAST.map(({ id }) => id);

/** Under way with the CAN bus being heard between polls. */
async function listen<T extends Elm327Emulator = Elm327Emulator>(
  profile: Partial<EmulatorProfile> = {},
  ids = IDS,
  Adapter?: AdapterClass<T>,
) {
  // The test's own fields come last, so they win over the common profile.
  const rig = await driveWith({ ...STN_ON_CAN, ...profile }, Adapter);
  const windows: CanWindow[] = [];
  // Subscribed before listening is switched on, so that the first windows are counted too.
  rig.link.onCanWindow(window => windows.push(window));
  rig.link.setCanShadow(ids);
  // Ten seconds are enough for the filter test to reach its verdict, which the first test reads
  // right after this.
  await rig.time.run(10_000);
  const now = () => rig.time.nowUs();
  // 50 km/h goes in as about 13.9 m/s, with `raw` still 50, the same figure that the emulated
  // car's polled speed shows.
  const canSpeed = (kph: number) =>
    rig.link.pushCanSpeed({ txUs: now(), rxUs: now(), tUs: now(), speedMps: kph / 3.6, raw: kph });
  return { ...rig, windows, canSpeed };
}

// In the last case both commands are answered "OK" and leave the filter shut, so the answer alone
// cannot tell the link what works; it has to judge by the frames heard afterwards.
test.each([
  ['bare ATCRA opens the filter', {}, 'opens by ATCRA from now on'],
  ['bare ATCRA refused', { bareAtcra: 'refused' }, 'opens by ATCRAXXX from now on'],
  [
    'neither works',
    { bareAtcra: 'ignored', wildcardAtcraIgnored: true },
    'opens by a full setup from now on',
  ],
] as const)('%s', async (_, profile, verdict) => {
  const { toldOfCan, windows, link } = await listen(profile);
  const test = toldOfCan().find(note => note.startsWith('filter test'));
  expect(test).toContain(verdict);
  const sum = (key: 'frames' | 'other') => windows.reduce((total, window) => total + window[key], 0);
  // The three messages make 50 + 50 + 25 = 125 frames a second, so ten seconds carry at most about
  // 1250; the polls and the setup take their share.
  expect(sum('frames')).toBeGreaterThan(300);
  expect(sum('other')).toBe(0);
  expect(link.getSnapshot()).toMatchObject({ lastSpeed: { raw: 50 }, canShadow: { failure: null } });
});

test('CAN speed takes over while it flows, and hands back to OBD', async () => {
  const { adapter, link, time, canSpeed } = await listen();
  const sources: (string | undefined)[] = [];
  link.onSpeed(({ source }) => sources.push(source));
  const commands = adapter.commandCount;
  // Ten seconds with a CAN speed every 100 ms: all 100 must reach the listeners while the adapter
  // gets hardly a command.
  for (let i = 0; i < 100; i++) {
    canSpeed(50);
    await time.run(100);
  }
  // One poll may have been under way; after it only the first stop of the monitor.
  expect(adapter.commandCount - commands).toBeLessThan(5);
  expect(sources.filter(source => source === 'can')).toHaveLength(100);
  expect(link.getSnapshot().speedFromCan).toBe(true);

  // From here no CAN speed comes in, so the link has to fall back to polling by itself.
  sources.length = 0;
  await time.run(20_000);
  expect(sources.length).toBeGreaterThan(25);
  expect(sources).not.toContain('can');
  expect(link.getSnapshot().speedFromCan).toBe(false);

  canSpeed(50);
  // The first push counts and the second, no longer trusted, is dropped. That leaves exactly one
  // `can` entry, as the list held none before.
  link.setCanTrusted(false);
  canSpeed(50);
  expect(link.getSnapshot()).toMatchObject({ speedFromCan: false });
  expect(sources.filter(source => source === 'can')).toHaveLength(1);
});

test.each([
  ['its engine running', 1800, 'engine-running'],
  ['its engine off, as hybrids may drive', 0, 'engine-off'],
])('a car met on the road with %s is known for it, and its polls step aside', async (_, rpm, state) => {
  const { adapter, link, time, canSpeed, reach } = await listen();
  // Set before the link drops, so that the new connection meets the car in this state.
  adapter.setVehicle({ rpm });
  adapter.dropLink();
  await reach('reconnecting');
  await reach('polling');
  for (let i = 0; i < 150; i++) {
    canSpeed(50);
    await time.run(100);
    // Emptied after 101 rounds, about ten seconds; in the remaining 49 not a single command may go
    // out, not even a new start of the monitor.
    if (i === 100) adapter.log.length = 0;
  }
  expect(link.getSnapshot().engine).toBe(state);
  expect(adapter.log).toEqual([]);
});

test('without CAN speed the polls step aside now and then, to let the bus be heard', async () => {
  const { link, time } = await listen();
  const timesMs: number[] = [];
  link.onSpeed(({ txUs }) => timesMs.push(txUs / 1000));
  await time.run(60_000);
  // `slice(1)` shifts the list by one, so `timesMs[i]` is the poll before `ms`.
  const gapsMs = timesMs.slice(1).map((ms, i) => ms - timesMs[i]);
  const asideMs = gapsMs.filter(gap => gap > 1000);
  // Five or six long gaps in 60 s, so the polls step aside roughly every ten seconds.
  expect(asideMs.length).toBeGreaterThan(4);
  expect(asideMs.length).toBeLessThan(7);
  expect(Math.max(...asideMs)).toBeLessThan(1800);
});

test('a standing car keeps being asked, whatever CAN says', async () => {
  const { adapter, time, canSpeed } = await listen();
  adapter.setVehicle({ speedKph: 0 });
  const polls = () => adapter.log.filter(command => command === '010D1').length;
  // The log already holds the polls made during `listen`, so only the difference counts.
  const before = polls();
  for (let i = 0; i < 50; i++) {
    canSpeed(0);
    await time.run(100);
  }
  expect(polls() - before).toBeGreaterThan(7);
});

test('a freeze in the monitor on the road: the adapter is brought back, and its firmware left alone', async () => {
  const { adapter, link, time, told, toldOfCan, reach } = await listen();
  toldOfCan();
  // This freeze strikes at the next start of the monitor and lasts until a reconnect, which is why
  // both `ATI` and `ATZ` go unanswered below.
  adapter.freezeInMonitor();
  await reach('reconnecting');
  await reach('polling');
  await time.run(5000);
  expect(told()).toEqual([
    'reinit: adapter silent in the CAN monitor',
    'frozen: ATI: no answer 1 s after the silent stop',
    'frozen: ATZ: no answer either',
    'reopen: no answer to ATWS after the monitor froze',
    'link-lost: adapter silent',
    'engine unknown',
    'link-restored',
    expect.stringContaining('adapter-met'),
    'verified: ELM327 v1.4b',
    'initialized: 6 010D1',
    'engine engine-off',
    'engine engine-running',
  ]);
  // The verdict is tied to the firmware's name. Polling goes on without the bus until a retry is
  // asked for.
  expect(toldOfCan()).toContain('froze the adapter: off on STN2255 v5.10.3 from now on');
  expect(link.getSnapshot()).toMatchObject({ canOff: 'firmware', canShadow: null, lastSpeed: { raw: 50 } });

  link.retryCanShadow();
  await time.run(5000);
  expect(link.getSnapshot()).toMatchObject({ canOff: null, canShadow: { failure: null } });
});

test('new firmware may listen again, and a freeze while parked is not held against any', async () => {
  const { adapter, link, time } = await listen();
  adapter.freezeInMonitor();
  await time.run(20_000);
  expect(link.getSnapshot().canOff).toBe('firmware');
  // The emulator copied the profile into an object of its own, so other tests do not see this
  // change. The link learns of the new name only when it meets the adapter again, hence the
  // dropped link.
  adapter.profile.stn = 'STN2255 v5.11.0';
  adapter.dropLink();
  await time.run(20_000);
  expect(link.getSnapshot().canOff).toBeNull();

  // The same freeze as above, but with the car standing: listening must resume with nothing held
  // against the firmware.
  adapter.setVehicle({ speedKph: 0 });
  await time.run(5000);
  adapter.freezeInMonitor();
  await time.run(20_000);
  expect(link.getSnapshot()).toMatchObject({ link: 'polling', canOff: null, canShadow: { failure: null } });
});

test('a bus that was silent at first is tested again', async () => {
  // Kept in a variable because the monitor holds on to this very array and the test fills it
  // later.
  const broadcast: BroadcastMessage[] = [];
  const { adapter, link, time, toldOfCan } = await driveWith({ ...STN_PROFILE, broadcast });
  adapter.setVehicle({ speedKph: 0 });
  link.setCanShadow(IDS);
  await time.run(30_000);
  expect(toldOfCan().at(-1)).toMatch(/no verdict$/);
  // The monitor sets up its counts per message when it starts, so these are heard from its next
  // start on.
  broadcast.push(...MAZDA_BROADCAST);
  await time.run(25_000);
  // No new test within the first 25 s; the verdict has to come in the 15 s after that.
  expect(toldOfCan()).toEqual([]);
  await time.run(15_000);
  expect(toldOfCan().at(-1)).toMatch(/opens by ATCRA from now on$/);
});

test('a frozen adapter that comes round is set up again, and left alone when it freezes again; its words stay on the phone', async () => {
  const { adapter, link, time, told } = await listen();
  const frozen: (string | undefined)[] = [];
  link.onLinkEvent(({ type, fullDetail }) => {
    // Lifts the freeze without a reconnect, as soon as the link notices the silence, so `ATI` gets
    // its answer.
    if (type === 'reinit') adapter.powerOn();
    if (type === 'frozen') frozen.push(fullDetail);
  });
  adapter.freezeInMonitor();
  await time.run(10_000);
  expect(told()).toEqual([
    'reinit: adapter silent in the CAN monitor',
    'frozen: ATI answered 1 s after the silent stop: 1 line (12)',
    'initialized: 6 010D1',
  ]);
  // The ordinary note gives only the length, 12 characters for "ELM327 v1.4b"; the words
  // themselves appear in `fullDetail` alone.
  expect(frozen).toEqual(['ATI answered 1 s after the silent stop: "ELM327 v1.4b\\r\\r>"']);
  expect(link.getSnapshot().canOff).toBeNull();
  adapter.freezeInMonitor();
  await time.run(10_000);
  expect(link.getSnapshot().canOff).toBe('firmware');
});

test('an adapter held up by the radio is listened through again', async () => {
  let forgiven = 0;
  // Ten starting points, 0 to 450 ms, let the hold-up fall into different moments of polling and
  // listening.
  for (let delayMs = 0; delayMs < 500; delayMs += 50) {
    const { adapter, link, time, toldOfCan } = await listen({}, IDS, RadioAdapter);
    await time.run(delayMs);
    adapter.hold(2500);
    await time.run(20_000);
    expect({ delayMs, ...link.getSnapshot() }).toMatchObject({ canOff: null, canShadow: { failure: null } });
    let frames = 0;
    link.onCanFrames(heard => {
      frames += heard.length;
    });
    await time.run(5000);
    // Five seconds carry at most about 625 frames, so more than half must get through.
    expect(frames).toBeGreaterThan(350);
    if (toldOfCan().some(note => note.startsWith('the adapter was not frozen'))) forgiven++;
  }
  // At least one starting point must have made the link suspect a freeze and take it back, or the
  // loop would not have tested that path.
  expect(forgiven).toBeGreaterThan(0);
});

test('an adapter that lost its power in the monitor is waited for', async () => {
  const { adapter, time, told, reach } = await listen();
  adapter.powerOffInMonitor();
  await time.run(120_000);
  // Each connect fails while the power is off, so two minutes may not bring the link back.
  expect(told()).not.toContain('link-restored');
  adapter.powerOn();
  await reach('polling', 60_000);
});

test.each([
  ['a stop that was not heard', 'ignoreNextStop'],
  ['a reply that comes one command late', 'desyncOnce'],
] as const)('%s costs one poll at most', async (_, fault) => {
  const { adapter, link, time, told, windows } = await listen();
  const speeds: number[] = [];
  link.onSpeed(({ raw }) => speeds.push(raw));
  // Both methods work without arguments. The first lets one command go unanswered while the
  // monitor runs; the second answers "STOPPED" and hands the real reply to the following command.
  adapter[fault]();
  await time.run(10_000);
  expect(told()).toEqual([]);
  // A reply that comes late must not be taken for another command's and turn into a false speed.
  expect(new Set(speeds)).toEqual(new Set([50]));
  expect(speeds.length).toBeGreaterThan(12);
  if (fault === 'ignoreNextStop') expect(windows.filter(({ stopRetried }) => stopRetried)).toHaveLength(1);
});

test('parking does not wear out the listening', async () => {
  const { adapter, link, time, toldOfCan } = await listen();
  adapter.setVehicle({ speedKph: 0, rpm: 0 });
  await time.run(3000);
  toldOfCan();
  // Each round is 30 s with the ignition off, when the monitor prints nothing, and 30 s with it
  // on. Such silence must not add up to a failure.
  for (let stop = 0; stop < 10; stop++) {
    // The bus sleeps at once, the engine state only notices after ten seconds.
    adapter.setVehicle({ ignition: false });
    await time.run(30_000);
    adapter.setVehicle({ ignition: true });
    await time.run(30_000);
  }
  expect(toldOfCan()).toEqual([]);
  expect(link.getSnapshot().canShadow).toMatchObject({ failure: null });
});

test.each<[string, (rig: Awaited<ReturnType<typeof driveWith>>) => void]>([
  [
    'new ids are wanted',
    ({ link }) => {
      // No time passes between the two calls, so the new wish arrives while the old listening is
      // still being ended.
      link.setCanShadow(null);
      link.setCanShadow(IDS.slice(1));
    },
  ],
  ['the link is lost', ({ adapter }) => adapter.dropLink()],
])('whenever %s, listening starts anew and clean', async (_, disturb) => {
  // Steps of 70 ms up to 2940 ms place the disturbance at 43 different moments of the setup and
  // the filter test.
  for (let delayMs = 0; delayMs < 3000; delayMs += 70) {
    // `listen` would not do here, as it runs ten seconds past the setup.
    const rig = await driveWith(STN_ON_CAN);
    rig.link.setCanShadow(IDS);
    await rig.time.run(delayMs);
    disturb(rig);
    await rig.time.run(8000);
    const trouble = rig.told().filter(event => /unsolicited|failed/.test(event));
    // The delay is compared along with the list so that a failure shows at which moment it
    // happened.
    expect([delayMs, trouble]).toEqual([delayMs, []]);
    expect(rig.toldOfCan().at(-1)).toMatch(
      /^filter test: setup \d\d, pinned 0, .* opens by ATCRA from now on$/,
    );
    expect(rig.link.getSnapshot().canShadow).toMatchObject({ failure: null, garbled: 0 });
  }
});

test('ids that the car does not send end the listening with a reason, and the polls go on', async () => {
  // The emulated car sends 0x202, 0x215 and 0x228, so this id never turns up.
  const { link, time, toldOfCan } = await listen({}, [0x123]);
  await time.run(120_000);
  expect(toldOfCan().at(-1)).toBe('off: 5 s of listening heard none of the ids after a full setup');
  expect(link.getSnapshot()).toMatchObject({ canShadow: { state: 'failed' }, lastSpeed: { raw: 50 } });
});

test('surveys the bus and polls on', async () => {
  const { link, time, settle, adapter } = await listen();
  const events: LinkEvent[] = [];
  link.onLinkEvent(event => events.push(event));
  const survey = await settle(link.monitorCan({ ids: null, durationMs: 3000 }));
  expect(survey.ids.map(({ id, hz }) => [id, Math.round(hz)])).toEqual([
    [0x202, 50],
    [0x215, 50],
    [0x228, 25],
  ]);
  // Cars send their VIN on the bus, too: crash reports get none of its bytes.
  expect(events.find(({ type }) => type === 'can-monitor')).toMatchObject({
    detail: expect.stringMatching(/^3 ids, 375 frames in 3\.0 s \(\d+\/s, \d+ chars\/s\)$/),
    fullDetail: expect.stringMatching(/; 202 .*; 215 .*; 228 /),
  });
  const slice = { prefix: 2, bits: 5 };
  // `bits: 7` replaces the 5. Of an 11-bit id the upper seven bits are compared: 2 shifted left by
  // 4 is 0x020, with mask 0x7F0. That covers 0x020 to 0x02F, where this car sends nothing.
  const half = await settle(link.monitorCan({ ids: null, durationMs: 1000, slice: { ...slice, bits: 7 } }));
  expect([half.ids.length, adapter.log.includes('STFPA020,7F0')]).toEqual([0, true]);
  await time.run(2000);
  expect(link.getSnapshot().lastSpeed?.raw).toBe(50);

  link.setCanShadow(null);
  await time.run(1000);
  expect(link.getSnapshot().canShadow).toBeNull();
  // Once listening is switched off, the adapter must be left without headers and pass filters.
  expect(adapter.settings).toMatchObject({ headers: false, passFilters: [] });
});
