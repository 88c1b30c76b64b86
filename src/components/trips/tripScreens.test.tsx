// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { languagePreference } from '../../i18n/language';
import { I18nProvider } from '../../i18n/provider';
import { en } from '../../i18n/strings';
import { fake as controls } from '../../platform/controls.memory';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { fake as http } from '../../platform/http.memory';
import { fake as secrets } from '../../platform/secure.memory';
import { fake as sharing } from '../../platform/share.memory';
import { getRuntime } from '../../services/runtime/appRuntime';
import { newPhone, restartApp } from '../../services/runtime/testing/emulatedDevice';
import { RecorderScreen } from './RecorderScreen';
import { TripsScreen } from './TripsScreen';

// The other settings stay real; just the upload origin is replaced, so requests name a test host
// and are answered by the http fake.
vi.mock('../../services/settings/buildSettings', async original => ({
  ...(await original<object>()),
  TRIP_UPLOAD_ORIGIN: 'https://upload.test',
}));

// Without a factory, Vitest takes the module from a neighbouring __mocks__ folder if there is one,
// and otherwise mocks its exports automatically.
vi.mock('../../theme/pressable');

// Months count from zero here, so the clock starts at 14 March 2025, UTC. The fakes are shared by
// the whole file and must be reset, or shares and alerts of one test would be counted in the next.
beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2025, 2, 14) });
  newPhone();
  for (const twin of [dialogs, http, secrets, sharing]) twin.reset();
  languagePreference.set('en');
});
// Spies sit on shared objects and modules, so they are taken off after each test; the real clock
// returns last, once the screens are unmounted.
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Moves the fake clock and lets promises settle on the way, inside act so that React applies the
 * updates. A pass of 0 ms serves to flush pending promises and timers already due.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const open = (page: ReactNode) => render(<I18nProvider>{page}</I18nProvider>);
/**
 * Finds the button by its accessible name and throws when none or several match, so a press also
 * proves that there is exactly one such button.
 */
async function press(name: string, within_: HTMLElement = document.body) {
  fireEvent.click(within(within_).getByRole('button', { name }));
  await pass(0);
}

/**
 * Records trips of two seconds each, one after another, and leaves none running. The recorder is
 * returned so that a test can read the same snapshots as the screen.
 */
async function recordTrips(count: number) {
  const { recorder } = getRuntime();
  for (let i = 0; i < count; i++) {
    recorder.manualStart();
    await pass(2000);
    recorder.manualStop();
  }
  return recorder;
}

// After 65 000 ms the clock on the screen reads 1:05. The expected calls, an array holding one
// empty array, mean that the marker was set once and without arguments. Each press on a time moves
// it to its next choice, 5 to 10 and 15 to 30 minutes. The runtime is fetched anew after the
// restart, because the old recorder would show the settings even if they had never been stored.
test('a recording by hand is begun, marked and ended, and its times are kept', async () => {
  open(<RecorderScreen />);
  const { recorder } = getRuntime();
  const marked = vi.spyOn(recorder, 'marker');
  await press(en.startManualTrip);
  await pass(65_000);
  screen.getByText('1:05');
  await press(en.addMarker);
  await press(en.stopTrip);
  expect([marked.mock.calls, recorder.getSnapshot().trips[0].endReason]).toEqual([[[]], 'manual']);
  fireEvent.click(screen.getByText('5 min ›'));
  fireEvent.click(screen.getByText('15 min ›'));
  restartApp();
  expect(getRuntime().recorder.getSnapshot().settings).toMatchObject({ parkedTimeoutMin: 10, lingerMin: 30 });
});

// The stored 20 GB is no step of the slider; the nearest is 10 GB, at place 6. Releasing there,
// even after a detour over 5 and 0, must not write, or a mere touch would cut the limit from 20 to
// 10. While the finger moves, just the text follows: place 0 reads 250 MB. Releasing at place 1
// stores 0.5 once.
test('the room for trips changes only when the finger has left another step', () => {
  const { recorder } = getRuntime();
  recorder.updateSettings({ storageLimitGb: 20 });
  open(<RecorderScreen />);
  const limits: number[] = [];
  recorder.subscribe(() => limits.push(recorder.getSnapshot().settings.storageLimitGb));
  // With no steps given, the slider is released where it already stands.
  const drag = (...steps: number[]) => {
    for (const step of steps) act(() => controls.slider!.onChange(step));
    act(() => controls.slider!.onRelease(steps.at(-1) ?? controls.slider!.value));
  };
  screen.getByText('10 GB');
  drag();
  drag(5, 0, 6);
  expect(limits).toEqual([]);
  act(() => controls.slider!.onChange(0));
  screen.getByText('250 MB');
  drag(1);
  expect(limits).toEqual([0.5]);
});

// One code goes through each outcome in turn: malformed, refused by a server error, failed on the
// phone, cancelled in the dialog and at last confirmed. The field is not filled again after the
// second entry, so the later presses also show that the code stays in it. The rejection holds for
// one call; after that the spy passes calls on to the real method.
test('a tester connects with a code, once, and is told what is wrong with it', async () => {
  let status = 500;
  http.serve(() => ({ status, body: '{"name":"anna"}' }));
  open(<RecorderScreen />);
  const field = screen.getByLabelText(en.tripUploadCode);
  const enter = async (code: string) => {
    fireEvent.change(field, { target: { value: code } });
    await press(en.tripUploadConnect);
  };
  await enter('dufer');
  screen.getByText(en.tripUploadMalformed);
  await enter('DUFER mokav tinez');
  screen.getByText(en.tripUploadServerError);
  status = 200;
  vi.spyOn(getRuntime().uploader!, 'connect').mockRejectedValueOnce(new Error('no secure store'));
  await press(en.tripUploadConnect);
  screen.getByText(en.tripUploadServerError);
  await press(en.tripUploadConnect);
  dialogs.press(en.cancel);
  await pass(0);
  await press(en.tripUploadConnect);
  dialogs.press(en.tripUploadConfirmYes);
  await pass(0);
  screen.getByText('anna');
  const { uploader } = getRuntime();
  const sent = vi.spyOn(uploader!, 'run');
  await press(en.tripUploadNow);
  fireEvent.click(screen.getByRole('switch', { name: en.tripUploadWifiOnly }));
  expect([sent.mock.calls.length > 0, uploader!.getSnapshot().wifiOnly]).toEqual([true, false]);
  await press(en.tripUploadOff);
  screen.getByLabelText(en.tripUploadCode);
});

// Of 40 trips fewer than 15 may be drawn. The calls of the first drawing are cleared, so that what
// remains comes from three seconds of recording. Comparing sets of ids ignores how often the card
// was redrawn, yet fails if it was not redrawn at all.
test('the list draws only what is near, and in a recording only the running card anew', async () => {
  const recorder = await recordTrips(40);
  const drawn = vi.spyOn(await import('./tripDetails'), 'tripDetails');
  recorder.manualStart();
  open(<TripsScreen />);
  expect(screen.getAllByText(en.share).length).toBeLessThan(15);
  await pass(0);
  drawn.mockClear();
  await pass(3000);
  expect(new Set(drawn.mock.calls.map(([trip]) => trip.id))).toEqual(
    new Set([recorder.getSnapshot().current!.id]),
  );
});

// The trips are read before the new recording starts, and that recording takes the first card. So
// the second delete button then belongs to the former first trip. After deleting all, one trip is
// left, and with nothing finished to share the button for sharing all is gone.
test('trips are shared and deleted, all but the running one', async () => {
  const recorder = await recordTrips(2);
  open(<TripsScreen />);
  const { trips } = recorder.getSnapshot();
  fireEvent.click(screen.getAllByText(en.share)[1]);
  await press(en.shareAll);
  await pass(100);
  expect(sharing.shared).toEqual([recorder.tripUri(trips[1]), expect.stringMatching(/zel-trips-.*\.zip$/)]);
  act(() => recorder.manualStart());
  fireEvent.click(screen.getAllByText(en.delete)[1]);
  act(() => dialogs.press(en.yes));
  expect(recorder.getSnapshot().trips.map(({ id }) => id)).not.toContain(trips[0].id);
  await press(en.deleteAll);
  act(() => dialogs.press(en.yes));
  expect(recorder.getSnapshot().trips).toHaveLength(1);
  expect(screen.queryByText(en.shareAll)).toBeNull();
});

// The test holds the promise of the archive itself and resolves it after the screen is gone. The
// executor runs at once, so `packed` is already the resolver when the button is pressed.
test('what was packed for a driver who has left is not held before the map', async () => {
  const recorder = await recordTrips(1);
  const { unmount } = open(<TripsScreen />);
  let packed = (_: string) => {};
  vi.spyOn(recorder, 'archiveAll').mockReturnValue(new Promise(resolve => (packed = resolve)));
  await press(en.shareAll);
  screen.getByText(en.archiving);
  unmount();
  packed('file:///trips.zip');
  await pass(0);
  expect([sharing.shared, dialogs.alerts]).toEqual([[], []]);
});
