import { expect, test } from 'vitest';
import type { CanSurvey } from '../../monitor/collector';
import { inSlice } from '../../monitor/idSlice';
import type { CanAutoIdsStatus } from '../canAutoIds';
import type { CanProfile } from '../profiles/carProfile';
import { fakeBus } from '../testing/fakeBus';
import { CanDiscovery } from './canDiscovery';
import { CAN_DISCOVERY_KEY } from './discoveryMemory';

const VIN = 'VF1TESTCAR0000002';
const SPEED_ID = 0x1a0;

const stand = () => 0;
const crawl = () => 20;
const town = (tS: number) => (tS % 60 < 10 ? 0 : 30 + Math.round(25 * Math.sin((tS % 60) / 12)));

/** A car with these ids on its bus, of which one carries its speed. */
function start(ids: number[]) {
  const fake = fakeBus(VIN);
  const { car } = fake;
  const auto: { status: CanAutoIdsStatus } = { status: { state: 'unknown-make' } };
  const probation = { hasPassed: false };
  const profiles: CanProfile[] = [];
  const answer = async (slice: Parameters<typeof car.survey>[0]): Promise<CanSurvey> => ({
    ids: ids
      .filter(id => inSlice(id, slice, 11))
      .map(id => ({ id, count: 20, hz: 20, lengths: [8], last: [] })),
    idDigits: 3,
    frames: 0,
    durationMs: 1000,
    chars: 0,
    bufferFull: 0,
    other: 0,
  });
  car.survey = answer;
  const discovery = new CanDiscovery({
    ...fake.deps,
    canAuto: () => auto.status,
    found: profile => profiles.push(profile),
    isProven: () => probation.hasPassed,
  });
  discovery.start();
  /** Twice a second an OBD sample, between them the frames of the ids listened to. */
  const drive = async (seconds: number, kphAt: (tS: number) => number) => {
    for (let i = 0; i < seconds * 2; i++) {
      const kph = kphAt(i / 2);
      for (let k = 0; k < 10; k++) {
        fake.wait(0.05);
        for (const id of ids.filter(id => car.listened?.includes(id))) {
          const count = id === SPEED_ID ? kph * 50 : (i * 7919 + k * 104_729) & 0xffff;
          fake.hear(id, [0, 0, count >> 8, count & 0xff, 0, 0, 0, 0]);
        }
      }
      fake.endWindow(0.5);
      fake.obd(kph);
      // The survey answers on a later turn.
      await new Promise(resolve => setImmediate(resolve));
    }
  };
  return { ...fake, auto, probation, answer, discovery, profiles, drive };
}

test('the bus is surveyed whenever the car stands after driving, and a failed part is taken again', async () => {
  const { car, answer, discovery, drive } = start([SPEED_ID]);
  await drive(20, stand);
  expect([discovery.status.state, car.notes]).toEqual(['waiting', []]);

  await drive(2, crawl);
  await drive(2, stand);
  expect(discovery.status.state).toBe('surveying');
  car.survey = () => Promise.reject(new Error('the monitor is running'));
  await drive(1, stand);
  car.survey = answer;
  await drive(50, stand);
  expect(discovery.status.state).toBe('waiting');
  await drive(15, stand);
  expect(discovery.status).toEqual({ state: 'searching', tried: 0, of: 1 });
  expect(car.notes).toEqual([
    'can discovery: surveying the ids at the port while the car stands, 8 slices left',
    'can discovery: survey failed (the monitor is running), tried again at a stop in a minute',
    expect.stringMatching(/surveying the ids at the port while the car stands, [2-5] slices left/),
    'can discovery: 1 candidates at the port: 1A0',
    'can discovery: listening to 1A0 for a speed, 0 of 1 ids tried',
  ]);
});

test('a car without an engine is surveyed only just after it has driven: later it may be off', async () => {
  const { car, answer, discovery, drive } = start([SPEED_ID]);
  car.engineRunning = false;
  car.survey = () => Promise.reject(new Error('the monitor is running'));
  await drive(2, crawl);
  await drive(1, stand);
  car.survey = answer;
  await drive(90, stand);
  expect(discovery.status.state).toBe('waiting');
  await drive(2, crawl);
  await drive(8, stand);
  expect(discovery.status.state).toBe('searching');
});

test('a speed that was found is used at once; if it proves wrong, the search goes on', async () => {
  const { car, deps, discovery, profiles, drive } = start([SPEED_ID, 0x300]);
  await drive(2, crawl);
  await drive(8, stand);
  expect([car.listened, car.trusted]).toEqual([[SPEED_ID, 0x300], false]);
  await drive(400, town);
  expect(profiles.map(({ speedIds }) => speedIds)).toEqual([[SPEED_ID]]);
  expect(discovery.status).toEqual({ state: 'found', profile: profiles[0].key });

  const other = { ...discovery.find!, id: 0x300 };
  discovery.setOrder(other, { order: null, reason: 'not two wheels a side' }, 120);
  discovery.rejectFound();
  expect([discovery.status.state, discovery.profile, car.trusted]).toEqual(['none', null, true]);
  expect(car.reports.map(({ outcome }) => outcome)).toEqual(['found', 'none']);
  expect(deps.store.getJson(CAN_DISCOVERY_KEY)).toMatchObject({ [VIN]: { done: true, found: null } });
  discovery.forgetNone();
  expect(deps.store.getJson(CAN_DISCOVERY_KEY)).toEqual({});
});

test('a car that is only taken for a known one adds nothing to what is known of that', async () => {
  const { car, probation, discovery, drive } = start([SPEED_ID]);
  const search = async () => {
    await drive(2, crawl);
    await drive(8, stand);
    return discovery.status.state;
  };
  car.isAssumed = true;
  expect(await search()).toBe('idle');
  car.isAssumed = false;
  discovery.refresh();
  expect(await search()).toBe('searching');
  await drive(400, town);
  car.isAssumed = true;
  // Whether it proved right in the other car decides.
  for (const [hasPassed, state] of [
    [false, 'idle'],
    [true, 'found'],
  ] as const) {
    probation.hasPassed = hasPassed;
    discovery.stop();
    discovery.start();
    expect(discovery.status.state).toBe(state);
  }
});

test('a port without any message is given up on after a second look', async () => {
  const { car, discovery, drive } = start([]);
  for (const state of ['waiting', 'none']) {
    await drive(2, crawl);
    await drive(20, stand);
    expect(discovery.status.state).toBe(state);
  }
  expect(car.notes.join('\n')).toMatch(/quiet bus.*\n.*\n.*in 2 surveys \(a gateway\)/);
});

test('it makes way for the ids of a known make, and passes over ids that fall silent', async () => {
  const ids = [SPEED_ID];
  const { car, auto, discovery, drive } = start(ids);
  await drive(2, crawl);
  await drive(8, stand);
  auto.status = { state: 'probing', ids: [1] };
  discovery.refresh();
  expect([discovery.status.state, car.trusted]).toEqual(['idle', true]);
  auto.status = { state: 'none', heard: 0 };
  discovery.refresh();
  expect([discovery.status.state, car.trusted]).toEqual(['searching', false]);
  await drive(2, crawl);
  ids.length = 0;
  await drive(3, crawl);
  expect(discovery.status.state).toBe('none');
  expect(car.notes).toContain(
    'can discovery: 1A0 silent for 3.0 s of listening after being heard, passed over',
  );
});
