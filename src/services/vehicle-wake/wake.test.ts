/*
 * Runs the wake tasks on a fake clock against hand-driven link and recorder sources. The wake
 * reason, the recorder's notes and the end of the task land in one array, so its order is what
 * gets checked: two lines on waking, then the outcome, then "(ended)". Bluetooth, phone state and
 * the updater hold live outside the app built here and must be put back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fake as phone } from '../../platform/appState.memory';
import { fake as bluetooth } from '../../platform/modules/vehicleLink.memory';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import { holdForUpdater, releaseUpdaterHold } from '../../vehicle/adapters/firmware';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { fakeSource } from '../testing/fakeSource';
import { iosDriveWake, vehicleWakeTask, WAKE_WAIT_MS } from './wake';

const NO_ADAPTER = { link: 'idle', error: null, activeDeviceId: null } as const;
const CONNECTED = { link: 'standby', error: null, activeDeviceId: 'ble:x' } as const;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  bluetooth.reset();
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** Wakes the app; `connect` is what trying to reach the adapter does. */
function wake(connect: (app: ReturnType<typeof createApp>) => Promise<void>) {
  const app = createApp();
  const task = vehicleWakeTask(() => ({ ...app, autoConnect: () => connect(app) }));
  // Not awaited: the wait may end only once the test moves the clock or changes a source.
  void task({ how: 'car audio' }).then(() => app.notes.push('(ended)'));
  return app;
}

function createApp() {
  const notes: string[] = [];
  return {
    notes,
    link: fakeSource<Pick<LinkSnapshot, 'link' | 'error' | 'activeDeviceId'>>(NO_ADAPTER),
    recorder: {
      ...fakeSource<Pick<RecorderSnapshot, 'state'>>({ state: 'idle' }),
      note: (text: string) => notes.push(text),
    },
    health: { woken: (reason: string) => notes.push(`woken by ${reason}`) },
  };
}

test('a trip that begins while the adapter is still being reached ends the wait', async () => {
  const { notes, recorder, link } = wake(() => new Promise(() => {}));
  await vi.advanceTimersByTimeAsync(60_000);
  // The attempt never settles, so this change decides nothing, while recording ends the wait
  // regardless. Ending unsubscribes and clears the timer, so the later idle state and nine minutes
  // add no line.
  link.set(CONNECTED);
  recorder.set({ state: 'recording' });
  recorder.set({ state: 'idle' });
  await vi.advanceTimersByTimeAsync(WAKE_WAIT_MS);
  expect(notes).toEqual(['woken by car audio', 'app woken: car audio', 'wake: trip recording', '(ended)']);
});

test('a car that stays off is given nine minutes', async () => {
  // An active device without a link error gives no reason to stop, which leaves the timer: 540,000
  // / 60,000 is the 9 in the note.
  const { notes } = wake(async ({ link }) => link.set(CONNECTED));
  await vi.advanceTimersByTimeAsync(WAKE_WAIT_MS - 1);
  expect(notes).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(1);
  expect(notes[2]).toBe('wake: no trip in 9 min');
});

test.each([
  ['background', ['follow', 'wake: no adapter remembered', 'leave']],
  ['active', ['follow', 'wake: no adapter remembered']],
] as const)(
  'an iPhone that moved follows its position until the end, and then in the %s',
  async (state, told) => {
    const { notes, ...app } = createApp();
    const position = { start: async () => void notes.push('follow'), stop: () => notes.push('leave') };
    phone.set(state);
    // Following starts before the wait; it stops after the outcome, unless the app is active by
    // then.
    await iosDriveWake(() => ({ ...app, position, autoConnect: async () => {} }))();
    phone.reset();
    expect(notes.filter(note => !note.includes('woken'))).toEqual(told);
  },
);

// What an attempt changes is judged once it resolves; a rejection ends the wait directly. The link
// errors keep a device active, which shows that the error is checked first.
test.each<[string, Parameters<typeof wake>[0]]>([
  ['no adapter remembered', async () => {}],
  [
    'no Bluetooth permission',
    async () => {
      bluetooth.state = 'notDetermined';
    },
  ],
  ['the adapter is held for a firmware update', async () => holdForUpdater()],
  [
    'link error (not-elm327)',
    async ({ link }) => link.set({ ...CONNECTED, link: 'error', error: { code: 'not-elm327' } }),
  ],
  ['link error (unknown)', async ({ link }) => link.set({ ...CONNECTED, link: 'error' })],
  ['connect failed (no radio)', () => Promise.reject(new Error('no radio'))],
])('%s', async (reason, connect) => {
  const { notes } = wake(connect);
  await vi.advanceTimersByTimeAsync(0);
  // Released before the assertion, since a failing one would leave the hold to later cases.
  releaseUpdaterHold();
  expect(notes.slice(2)).toEqual([`wake: ${reason}`, '(ended)']);
});
