import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Emitter } from '../../platform/emitter';
import { fake as store } from '../../platform/keyValue.memory';
import {
  type PositionShare,
  fake as platform,
  type SharedFix,
} from '../../platform/modules/positionShare.memory';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import type { ShownPosition } from '../position/shownPosition';
import { DEFAULT_DEV_SETTINGS, devSettings } from '../settings/devSettings';
import { fakeSource } from '../testing/fakeSource';
import { type PositionShareDeps, PositionShareService } from './positionShareService';
import { shareDecision } from './shareDecision';

const DOT: ShownPosition = {
  lat: 50.45,
  lon: 30.52,
  accuracyM: 20,
  headingRad: 0.5,
  speedMps: 10,
  timestamp: 0,
  source: 'dr',
  trust: 'TRUSTED',
};
const IDLE = { state: 'idle', current: null } as const;
const TRIP = { state: 'recording', current: { startReason: 'engine' } } as const;
const BY_HAND = { state: 'recording', current: { startReason: 'manual' } } as const;

/** A phone that is set up for sharing, and remembers what other apps are given. */
class Phone implements PositionShare {
  gpsTaken = false;
  mocked = false;
  fixes: SharedFix[] = [];
  failure: Error | null = null;
  takeFailure: string | null = null;
  setUp = true;
  readonly errors = new Emitter<[{ code: string; message: string }]>();
  addListener: PositionShare['addListener'] = (_, listener) => ({
    remove: this.errors.on(listener as never),
  });
  setup = () => ({ developerOptions: true, mockLocationApp: this.setUp, playServices: true, navigators: [] });
  async start() {
    if (this.failure) throw this.failure;
    this.mocked = true;
  }
  async stop() {
    this.mocked = false;
    this.gpsTaken = false;
  }
  publish = (fix: SharedFix) => this.fixes.push(fix) > 0;
  takeGps = (on: boolean) => {
    if (!this.takeFailure) this.gpsTaken = on;
    return this.takeFailure;
  };
  readBack: PositionShare['readBack'] = async () => ({ ...this.fixes.at(-1)!, mock: true, atMs: Date.now() });
  openApp() {}
}

let phone: Phone;

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  store.reset();
  devSettings.set({ ...DEFAULT_DEV_SETTINGS, positionShare: true });
  phone = new Phone();
  platform.set(phone);
});
afterEach(() => {
  vi.useRealTimers();
  platform.set(null);
});

const settle = () => vi.advanceTimersByTimeAsync(0);

/** `trip`: what is recorded at the start. */
async function createShare(trip: ReturnType<PositionShareDeps['recorder']['getSnapshot']> = IDLE) {
  const notes: string[] = [];
  const notices: unknown[] = [];
  const position = fakeSource<ShownPosition | null>(null);
  const recorder = fakeSource<Pick<RecorderSnapshot, 'state'> & typeof trip>(trip);
  const link = fakeSource<Pick<LinkSnapshot, 'activeDeviceId' | 'adapter'>>({
    activeDeviceId: null,
    adapter: null,
  });
  const share = new PositionShareService({
    position,
    recorder,
    link,
    notify: kind => notices.push(kind) > 0,
    note: text => notes.push(text),
  });
  await settle();
  return {
    share,
    notes,
    notices,
    recorder,
    link,
    state: () => share.getSnapshot().state,
    /** The dot moves, so long after the one before. */
    async show(change: Partial<ShownPosition>, afterMs = 1000) {
      await vi.advanceTimersByTimeAsync(afterMs);
      position.set({ ...DOT, ...change });
    },
  };
}

test('a drive: the other apps follow the dot as long as it is good enough', async () => {
  const { share, notes, notices, recorder, state, show } = await createShare();
  expect(state()).toBe('ready');
  recorder.set(TRIP);
  await settle();
  expect([state(), share.sharesPosition()]).toEqual(['holding', true]);
  for (const accuracyM of [180, 210, 180, 150]) await show({ accuracyM, trust: 'UNTRUSTED' });
  await show({ accuracyM: 151 }, 500);
  expect(phone.fixes.map(({ accuracyM }) => accuracyM)).toEqual([180, 150]);
  expect(await share.verify()).toBe('ok');
  expect(share.getSnapshot()).toMatchObject({ state: 'sharing', last: { accuracyM: 150 }, hold: null });
  const unchanged = share.getSnapshot();
  await show({ accuracyM: 152 }, 100);
  expect(share.getSnapshot()).toBe(unchanged);

  recorder.set(IDLE);
  await settle();
  expect([state(), share.sharesPosition(), phone.mocked]).toEqual(['ready', false, false]);
  expect(notes).toEqual([
    'position share on',
    'position share gps taken',
    'position share hold: uncertain',
    'position share resumed',
    'position share gps real',
    'position share off',
  ]);
  expect(notices).toEqual(['waiting', 'car', 'uncertain', 'car', 'gps', null]);
});

test('after a killed app the phone has its GPS back before sharing starts anew', async () => {
  phone.gpsTaken = true;
  phone.mocked = true;
  let hasStopped = () => {};
  const stop = vi.spyOn(phone, 'stop').mockImplementationOnce(() => {
    phone.gpsTaken = false;
    phone.mocked = false;
    return new Promise(resolve => {
      hasStopped = resolve;
    });
  });
  const { state } = await createShare(TRIP);
  expect([stop.mock.calls.length, phone.gpsTaken, phone.mocked, state()]).toEqual([
    1,
    false,
    false,
    'starting',
  ]);
  hasStopped();
  await settle();
  expect([phone.mocked, state()]).toEqual([true, 'holding']);
});

test('a recording by hand is shared once an adapter says that a car takes part', async () => {
  const { link, notes, recorder, state } = await createShare();
  // The recorder starts before it says why.
  recorder.set({ state: 'recording', current: null });
  recorder.set(BY_HAND);
  await settle();
  expect([state(), notes]).toEqual(['ready', []]);
  link.set({ activeDeviceId: 'ble:x', adapter: {} as LinkSnapshot['adapter'] });
  await settle();
  expect(state()).toBe('holding');
});

test('a failure is told and ends the sharing until the driver comes back', async () => {
  phone.failure = new Error('no mock provider');
  const { share, notes, notices, state, show } = await createShare(TRIP);
  expect(share.getSnapshot()).toMatchObject({ state: 'failed', error: 'no mock provider' });
  phone.failure = null;
  share.recheck();
  await settle();
  await show({});
  phone.errors.emit({ code: 'lost', message: 'another app took over' });
  await settle();
  expect([state(), phone.mocked]).toEqual(['failed', false]);
  phone.setUp = false;
  share.recheck();
  expect(state()).toBe('setup');
  devSettings.set({ ...devSettings.get(), positionShare: false });
  expect(state()).toBe('off');
  expect(notes).toEqual([
    'position share failed: start-failed no mock provider',
    'position share on',
    'position share failed: lost another app took over',
    'position share off',
  ]);
  expect(notices).toEqual(['failed', 'waiting', 'gps', 'failed', null]);
});

test('a clock that is set back on the way does not hold up the sharing', async () => {
  const { show } = await createShare(TRIP);
  await show({ trust: 'UNTRUSTED' });
  vi.setSystemTime(0);
  await show({ trust: 'UNTRUSTED' }, 130_000);
  // The GPS was due for a look at its real fixes.
  expect([phone.fixes.length, phone.gpsTaken]).toEqual([2, false]);
});

test('a GPS that can not be taken stays with the phone, and the sharing goes on', async () => {
  const { share, notes, show } = await createShare(TRIP);
  await show({ trust: 'UNTRUSTED' });
  expect([phone.gpsTaken, share.getSnapshot().gps]).toEqual([true, 'taken']);
  phone.errors.emit({ code: 'gps-failed', message: 'denied' });
  await show({ trust: 'UNTRUSTED' });
  expect([phone.gpsTaken, share.getSnapshot().gps, phone.fixes.length]).toEqual([false, 'real', 2]);
  expect(notes.at(-1)).toBe('position share gps failed: denied');
});

test('settings changed during a start count when it has ended', async () => {
  const { recorder, state } = await createShare();
  recorder.set(TRIP);
  recorder.set(IDLE);
  await settle();
  expect([state(), phone.mocked]).toEqual(['ready', false]);
});

test('a device without mock locations shares nothing', async () => {
  platform.set(null);
  const { share, notices, state } = await createShare(TRIP);
  expect([state(), await share.verify(), notices]).toEqual(['unavailable', 'none', []]);
});

test.each([
  [null, { hold: 'none' }],
  [{ source: 'manual' }, { hold: 'manual' }],
  [{ phoneOnly: true }, { hold: 'phone-only' }],
  [{ testDrive: true }, { hold: 'none' }],
  [{ accuracyM: 0 }, { hold: 'uncertain' }],
  [{ speedMps: -2 }, { fix: { speedMps: 2, courseRad: 0.5 + Math.PI } }],
  [
    { speedMps: undefined, headingRad: -0.5, headingSigmaRad: 0.1 },
    { fix: { courseRad: 2 * Math.PI - 0.5, courseAccRad: 0.1 } },
  ],
] as const)('%o is shared as %o', (change, decision) => {
  expect(shareDecision(change && { ...DOT, ...change }, null)).toMatchObject(decision);
});
