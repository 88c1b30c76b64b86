// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { I18nProvider } from '../i18n/provider';
import type { AudioOutputInfo } from '../platform/modules/audioOutput';
import { fake as device } from '../platform/modules/audioOutput.memory';
import { createEvents } from '../platform/modules/events';
import { fake as sound } from '../platform/sound.memory';
import type { RouteSnapshot } from '../services/routing/routeSnapshot';
import { plainGuidance, plainRoute } from '../services/routing/testing/plainRoute';
import { type AppRuntime, provideRuntime } from '../services/runtime/appRuntime';
import { fakeSource } from '../services/testing/fakeSource';
import '../services/voice/testing/clipFiles';

const outputs = createEvents<{ onOutputChange: AudioOutputInfo }>();
device.set({ ...outputs, current: () => ({ kind: 'speaker', name: '' }) });

// The device's module is looked at once, when the app starts.
const { useAudioOutput } = await import('./useAudioOutput');
const { useVoiceGuidance } = await import('./useVoiceGuidance');

let notes: string[];
let routes: ReturnType<typeof fakeSource<RouteSnapshot | null>>;
beforeEach(() => {
  notes = [];
  const recorder = { note: (text: string) => notes.push(text) };
  routes = fakeSource<RouteSnapshot | null>(route);
  provideRuntime(() => ({ recorder, routes, position: fakeSource(null) }) as unknown as AppRuntime);
});
afterEach(() => {
  cleanup();
  sound.reset();
});

const route = plainRoute({
  destination: { lat: 50, lon: 31 },
  maneuvers: [{ kind: 'left', atM: 30, lat: 50, lon: 30, turnRad: -1.5 }],
  guidance: plainGuidance({ progressAt: { lat: 50, lon: 30 }, toNextM: 30 }),
});

test('speaks along the route of a screen, keeps its voice, and is silent when the route ends', async () => {
  renderHook(() => useVoiceGuidance(false), { wrapper: I18nProvider });
  await act(async () => {});
  expect(notes).toEqual(['voice say now-left']);
  expect(sound.calls.find(([call]) => call === 'keepClips')).toHaveLength(1 + 243);
  expect(sound.sounding()).toEqual([expect.stringMatching(/voice[\\/]uk[\\/]now-left\.mp3$/)]);
  act(() => routes.set(null));
  expect(sound.sounding()).toEqual([]);
});

test('follows where the sound goes while a screen wants to know', () => {
  const screen = renderHook(({ enabled }) => useAudioOutput(enabled), { initialProps: { enabled: true } });
  expect(screen.result.current.offPhone).toBe(false);
  const car = { kind: 'car', name: 'Skoda', reason: 'connected', volume: 0.6, all: ['speaker', 'car'] };
  act(() => outputs.emit('onOutputChange', car));
  act(() => outputs.emit('onOutputChange', { ...car, volume: 0.7 }));
  expect(screen.result.current).toEqual({ output: car, offPhone: true });
  screen.rerender({ enabled: false });
  expect(screen.result.current).toEqual({ output: null, offPhone: false });
  expect(outputs.count('onOutputChange')).toBe(0);
  expect(notes).toEqual([
    'audio output: speaker',
    'audio output now: car "Skoda" (connected), volume 60 %; all: speaker, car',
  ]);
});
