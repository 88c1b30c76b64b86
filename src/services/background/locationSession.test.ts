/*
 * Drives a LocationSession with fake app state, sensors, permissions and timers, and checks when
 * it takes the phone's location session and when it lets go. startSession builds it over settable
 * recorder, link and car screen sources and hands these back with the collected notes. Permissions
 * and app state that matter to the start must be set before that call. Afterwards time moves
 * through pass, which counts in minutes and also lets pending promises settle.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fake as app } from '../../platform/appState.memory';
import { sensorCapture, fake as sensors } from '../../platform/modules/sensorCapture.memory';
import { observable } from '../../platform/observable';
import { fake as permissions } from '../../platform/permissions.memory';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { fakeSource } from '../testing/fakeSource';
import { LocationSession, RELEASE_AFTER_LEAVING_MS } from './locationSession';

const MINUTE_MS = 60_000;
const LET_GO = 'location session let go:';

let session: LocationSession;

beforeEach(() => {
  vi.useFakeTimers();
  app.reset();
  sensors.reset();
  permissions.reset();
});
afterEach(() => {
  // Must run before the real timers return, so that a pending release is cleared by the clock that
  // set it.
  session.stop();
  vi.useRealTimers();
});

async function startSession() {
  const notes: string[] = [];
  const recorder = fakeSource<Pick<RecorderSnapshot, 'state'>>({ state: 'idle' });
  const link = fakeSource<Pick<LinkSnapshot, 'engine'>>({ engine: 'unknown' });
  const carScreen = observable(false);
  session = new LocationSession({ recorder, link, carScreen, note: text => notes.push(text) });
  session.start();
  const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * MINUTE_MS);
  // Zero minutes let the first round of questions settle, so each test begins with a session that
  // has its answer.
  await pass(0);
  return { notes, recorder, link, carScreen, pass };
}

test('the session outlasts a trip in the background by half an hour', async () => {
  const { notes, recorder, pass } = await startSession();
  recorder.set({ state: 'recording' });
  app.set('background');
  await pass(60);
  recorder.set({ state: 'lingering' });
  await pass(60);
  recorder.set({ state: 'idle' });
  await pass(29);
  // Back one minute before the release, which must cancel it: 29 + 5 minutes would otherwise pass
  // the 30 and add a second note.
  app.set('active');
  await pass(5);
  expect(notes).toEqual(['location session held']);
  app.set('background');
  await pass(RELEASE_AFTER_LEAVING_MS / MINUTE_MS);
  expect(notes.slice(1)).toEqual([`${LET_GO} 30 min away with no trip`]);
  expect(sensors.calls.at(-1)).toBe('setLocationSession false');
});

test('with location allowed at all times it goes with the driver', async () => {
  permissions.set('backgroundLocation', 'granted');
  const { notes, recorder, link, pass } = await startSession();
  // A car with its ignition on may drive off at any moment.
  recorder.set({ state: 'armed' });
  link.set({ engine: 'engine-off' });
  app.set('background');
  await pass(1);
  expect(notes).toHaveLength(1);
  // Armed with the ignition off is no longer busy. With location always allowed the release timer
  // is 0 ms, so pass(0) is enough to fire it.
  link.set({ engine: 'ignition-off' });
  await pass(0);
  expect(notes[1]).toBe(`${LET_GO} away from the app with no trip (location Always)`);
});

test('a start in the background with nothing going on holds nothing', async () => {
  permissions.set('backgroundLocation', 'granted');
  app.set('background');
  const { notes } = await startSession();
  expect(notes).toEqual([`${LET_GO} started in the background with nothing going on (location Always)`]);
});

test('behind the car screen an inactive app is in front', async () => {
  const { carScreen, pass } = await startSession();
  carScreen.set(true);
  app.set('inactive');
  await pass(0);
  // Counting from here leaves out the questions asked while the app was in front.
  const asked = sensors.calls.length;
  carScreen.set(false);
  await pass(30);
  expect(sensors.calls.slice(asked)).toEqual(['setLocationSession false']);
});

test('a device without sessions is asked after real changes alone, one question at a time', async () => {
  const ask = vi.spyOn(sensorCapture, 'setLocationSession').mockResolvedValue(false);
  const { recorder, link, pass } = await startSession();
  for (let i = 0; i < 100; i++) {
    link.set({ engine: 'unknown' });
    await pass(0);
  }
  expect(ask).toHaveBeenCalledTimes(1);
  // The first asks, and all that comes before the answer asks once more.
  for (const state of ['recording', 'idle', 'recording', 'idle'] as const) recorder.set({ state });
  // The first change asks at once; the other three only set holdAgain and share one further round.
  // With the question from the start that makes 1 + 1 + 1 = 3.
  await pass(0);
  expect(ask).toHaveBeenCalledTimes(3);
  ask.mockRestore();
});
