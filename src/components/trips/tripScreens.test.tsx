// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { languagePreference } from '../../i18n/language';
import { I18nProvider } from '../../i18n/provider';
import { en } from '../../i18n/strings';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { fake as http } from '../../platform/http.memory';
import { fake as secrets } from '../../platform/secure.memory';
import { getRuntime } from '../../services/runtime/appRuntime';
import { newPhone, restartApp } from '../../services/runtime/testing/emulatedDevice';
import type { LevelSliderProps } from '../../theme/slider';
import { RecorderScreen } from './RecorderScreen';

vi.mock('../../triplog/upload/uploadUrl', () => ({ TRIP_UPLOAD_URL: 'https://upload.test' }));
// Its animations need a real page.
vi.mock('../../theme/pressable', async () => {
  const { Pressable } = await import('react-native');
  return { PressableFeedback: Pressable };
});
let slider: LevelSliderProps;
vi.mock('../../theme/slider', () => ({
  LevelSlider(props: LevelSliderProps) {
    slider = props;
    return null;
  },
}));

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2025, 2, 14) });
  newPhone();
  for (const twin of [dialogs, http, secrets]) twin.reset();
  languagePreference.set('en');
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const open = (page: ReactNode) => render(<I18nProvider>{page}</I18nProvider>);
async function press(name: string, within_: HTMLElement = document.body) {
  fireEvent.click(within(within_).getByRole('button', { name }));
  await pass(0);
}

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

test('the room for trips changes only when the finger has left another step', () => {
  const { recorder } = getRuntime();
  recorder.updateSettings({ storageLimitGb: 20 });
  open(<RecorderScreen />);
  const limits: number[] = [];
  recorder.subscribe(() => limits.push(recorder.getSnapshot().settings.storageLimitGb));
  const drag = (...steps: number[]) => {
    for (const step of steps) act(() => slider.onValueChange(step));
    act(() => slider.onRelease(steps.at(-1) ?? slider.value));
  };
  screen.getByText('10 GB');
  drag();
  drag(5, 0, 6);
  expect(limits).toEqual([]);
  act(() => slider.onValueChange(0));
  screen.getByText('250 MB');
  drag(1);
  expect(limits).toEqual([0.5]);
});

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
  await press(en.tripUploadOff);
  screen.getByLabelText(en.tripUploadCode);
});
