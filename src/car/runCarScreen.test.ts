/*
 * Runs whole sessions on a fake car against the app's own runtime, for both ways in: the task of
 * Android Auto and the connection of CarPlay. Time is faked, so sessions move on only when a test
 * settles them. What the car was shown, the tags of the reports and the recorder's notes tell how
 * a session began and ended.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fake as modules } from '../platform/modules/carScreen.memory';
import { fake as reports } from '../platform/reports.memory';
import { getRuntime } from '../services/runtime/appRuntime';
import { newPhone } from '../services/runtime/testing/emulatedDevice';
import { carSessionTask, ensureCarPlaySession, listenForCarPlay } from './runCarScreen';
import { FakeCar } from './testing/carScreenRig';

let notes: string[] = [];

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 2, 14, 8) });
  newPhone();
  notes = [];
  vi.spyOn(getRuntime().recorder, 'note').mockImplementation(text => void notes.push(text));
});
afterEach(() => {
  // Takes both cars away again, so that the next test begins with none.
  modules.set({ androidAuto: null, carPlay: null });
  vi.useRealTimers();
});

/**
 * Timers are faked, so waiting means moving their clock; the async form also lets promises go on
 * between them.
 */
const settle = () => vi.advanceTimersByTimeAsync(100);
const tags = () => reports.calls.filter(([name]) => name === 'setTags').map(([, set]) => set);
/**
 * A session is counted by its listening for the car's actions.
 */
const sessions = (car: FakeCar) => car.calls.filter(call => call === 'listen onCarAction').length;

it('leads to a place that is searched for in the car, with the app’s own services', async () => {
  // With no car set the task has nothing to run, so this await must come back by itself.
  await carSessionTask();
  const car = new FakeCar();
  modules.set({ androidAuto: car.screen });
  const ended = carSessionTask();
  await settle();
  expect(car.shown.Notice).toMatchObject({ kind: 'no-map' });
  expect(tags()).toContainEqual({ car_screen: 'android-auto' });

  car.act('search', { text: '46.4825, 30.7233' });
  const { results } = car.shown.Search as { results: { id: string; title: string }[] };
  expect(results).toMatchObject([{ title: 'Обране місце' }]);
  car.act('go', { id: results[0].id });
  await settle();
  expect(car.shown.Route).toMatchObject({ status: 'failed', destinationLat: 46.4825 });
  expect(car.shown.Places).toMatchObject([{ kind: 'recent' }]);

  // The drive is left running on purpose: the end of the session has to stop it, which the last
  // note shows.
  car.act('test-drive');
  car.act('session-ended');
  await ended;
  expect(tags().at(-1)).toEqual({ car_screen: 'none' });
  expect(notes).toContain('car screen off');
  expect(notes).toContain('test drive off');
});

it('runs one session at a time each time that the car connects', async () => {
  const car = new FakeCar();
  car.connected = false;
  modules.set({ carPlay: car.screen });
  listenForCarPlay();
  ensureCarPlaySession();
  // The car isn't connected yet, so neither listening nor the map being shown may start a session.
  expect(sessions(car)).toBe(0);
  car.connect();
  car.connect();
  ensureCarPlaySession();
  expect(sessions(car)).toBe(1);
  car.act('session-ended');
  // The running flag falls only after the session's promise has settled; without this wait the
  // next call would start nothing.
  await settle();
  ensureCarPlaySession();
  expect(sessions(car)).toBe(2);
  // Of the three calls only the last writes the note: at the first no car was connected, and at
  // the second a session was running.
  expect(notes.filter(note => note.includes('no session was running'))).toHaveLength(1);
  car.act('session-ended');
  await settle();
});
