/*
 * Checks that TripService starts and stops the Android service along with the recorder's state and
 * keeps its notification text across a restart. The four service functions are put onto the
 * sensorCapture object for each test and write into one shared list, as do the notes. The order of
 * that list is what the first test compares.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { en } from '../../i18n/strings';
import { fake as app } from '../../platform/appState.memory';
import { fake as device } from '../../platform/device.memory';
import { sensorCapture } from '../../platform/modules/sensorCapture.memory';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import { fakeSource } from '../testing/fakeSource';
import { TripService } from './tripService';

const calls: string[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  calls.length = 0;
  app.reset();
  device.setLanguages('en');
  Object.assign(sensorCapture, {
    // push returns the new length, so the comparison logs the call and answers true in one go.
    startTripService: async (title: string) => calls.push(`start: ${title}`) > 0,
    updateTripService: (_title: string, text: string) => calls.push(`update: ${text}`) > 0,
    stopTripService: () => void calls.push('stop'),
    tripServiceHasLocation: () => false,
  });
});
afterEach(() => {
  vi.useRealTimers();
  // The functions sit on a shared object; left there, they would reach into the next test.
  for (const name of ['startTripService', 'updateTripService', 'stopTripService', 'tripServiceHasLocation'])
    Reflect.deleteProperty(sensorCapture, name);
});

function startService() {
  const recorder = fakeSource<Pick<RecorderSnapshot, 'state'>>({ state: 'idle' });
  const service = new TripService({ recorder, note: text => calls.push(text) });
  service.start();
  return { recorder, service };
}

test('the service runs with the trip and keeps telling how the sharing goes', async () => {
  const { recorder, service } = startService();
  recorder.set({ state: 'recording' });
  // The same state again must not start a second service.
  recorder.set({ state: 'recording' });
  await vi.advanceTimersByTimeAsync(2000);
  service.updateTripNotification('car');
  app.set('background');
  // Coming to the front starts the service anew with the remembered car notice, hence the sharing
  // title. Only begin writes the running note, so none follows here.
  app.set('active');
  recorder.set({ state: 'lingering' });
  // What the last trip told is over.
  recorder.set({ state: 'recording' });
  await vi.advanceTimersByTimeAsync(0);
  expect(calls).toEqual([
    `start: ${en.tripNotificationTitle}`,
    'android trip service running',
    'android trip service without location: started in the background',
    `update: ${en.shareNoticeCar}`,
    `start: ${en.shareNotificationTitle}`,
    'stop',
    `start: ${en.tripNotificationTitle}`,
    'android trip service running',
  ]);
});

test('a device without the service records all the same', async () => {
  Object.assign(sensorCapture, { startTripService: undefined, updateTripService: undefined });
  const { recorder, service } = startService();
  recorder.set({ state: 'recording' });
  // Well past the location check at 2000 ms, which is not even scheduled when the start fails.
  await vi.advanceTimersByTimeAsync(5000);
  expect([calls, service.updateTripNotification('gps')]).toEqual([
    ['android trip service not started'],
    false,
  ]);
});
