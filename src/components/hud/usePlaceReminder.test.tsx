// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { I18nProvider } from '../../i18n/provider';
import type { EngineState } from '../../nav/mapmatch/inputs';
import type { AudioOutputInfo } from '../../platform/modules/audioOutput';
import type { ShownPosition } from '../../services/position/shownPosition';
import { type AppRuntime, provideRuntime } from '../../services/runtime/appRuntime';
import { fakeSource } from '../../services/testing/fakeSource';
import {
  AGAIN_AFTER_MS,
  AGAIN_WITHIN_MS,
  type PlaceReminderProps,
  usePlaceReminder,
} from './usePlaceReminder';

const said = vi.hoisted(() => [] as string[]);
const audio = vi.hoisted(() => ({ tell: (_: AudioOutputInfo) => {} }));
vi.mock('../../services/voice/voice', () => ({
  sayOnSpeaker: ([{ id }]: { id: string }[]) => said.push(id),
}));
vi.mock('../../services/voice/speakers', async original => ({
  ...(await original<object>()),
  currentAudioOutput: () => ({ kind: 'speaker', name: 'Phone' }),
  onAudioOutput(listener: typeof audio.tell) {
    audio.tell = listener;
    return () => {
      audio.tell = () => {};
    };
  },
}));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  said.length = 0;
});

const DOT = {} as ShownPosition;

function startCar(first: PlaceReminderProps = { offered: true, muted: false, dot: DOT }) {
  const link = fakeSource({ engine: 'ignition-off' as EngineState });
  const recorder = { note: (text: string) => said.push(text) };
  provideRuntime(() => ({ link, recorder }) as unknown as AppRuntime);
  const { rerender } = renderHook(usePlaceReminder, { initialProps: first, wrapper: I18nProvider });
  const turn = (engine: EngineState) => act(() => link.set({ engine }));
  turn('engine-running');
  return {
    turn,
    change: (props: Partial<PlaceReminderProps>) => rerender({ ...first, ...props }),
    pass: (ms: number) => act(() => vi.advanceTimersByTime(ms)),
  };
}

test('a lost car is asked for once after each start, and again when the car takes the sound over', () => {
  const { turn, pass } = startCar();
  expect(said.splice(0)).toEqual(['place-car']);
  audio.tell({ kind: 'wired', name: 'Headset' });
  pass(5000);
  audio.tell({ kind: 'car', name: 'Skoda' });
  audio.tell({ kind: 'car', name: 'Other' });
  pass(AGAIN_AFTER_MS);
  expect(said.splice(0)).toEqual(['voice: place-car again, the audio moved to car "Skoda"', 'place-car']);
  turn('engine-off');
  turn('engine-running');
  expect(said).toEqual([]);
  turn('ignition-off');
  turn('engine-running');
  pass(AGAIN_WITHIN_MS);
  audio.tell({ kind: 'car', name: 'Skoda' });
  pass(AGAIN_AFTER_MS);
  expect(said).toEqual(['place-car']);
});

test('nothing is said again once the driver is placing the car', () => {
  const { change, pass } = startCar();
  audio.tell({ kind: 'car', name: 'Skoda' });
  change({ offered: false });
  pass(AGAIN_AFTER_MS);
  expect(said).toEqual(['place-car']);
});

test('the reminder waits for the position to settle, but not for ever, and a muted one counts', () => {
  const waiting = { ...DOT, waitingForCar: true } as const;
  const late = startCar({ offered: true, muted: false, dot: waiting });
  late.pass(120_001);
  late.change({ dot: DOT });
  expect(said).toEqual([]);
  const { pass, change } = startCar({ offered: true, muted: true, dot: waiting });
  pass(120_000);
  change({ dot: DOT });
  change({ dot: DOT, muted: false });
  expect(said).toEqual(['voice muted: place-car']);
});
