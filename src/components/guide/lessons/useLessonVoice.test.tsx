// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { I18nProvider } from '../../../i18n/provider';
import { fake as clock } from '../../../platform/clock.memory';
import { fake as sound } from '../../../platform/sound.memory';
import { sayPhrases } from '../../../services/voice/voice';
import { CAR, PLACES, plan } from '../town/lessonTown';
import { useLessonVoice } from './useLessonVoice';

afterEach(clock.reset);

it.each([
  { saidSecondsAgo: null, silences: 0 },
  { saidSecondsAgo: 2, silences: 1 },
  { saidSecondsAgo: 60, silences: 0 },
])('cuts off its own sample when it is left, and no real turn: %o', ({ saidSecondsAgo, silences }) => {
  const lesson = renderHook(useLessonVoice, { wrapper: I18nProvider });
  if (saidSecondsAgo !== null) {
    act(() => lesson.result.current.say(plan(CAR, PLACES[1].at, 0, 1)));
    clock.advanceUs(saidSecondsAgo * 1e6);
  }
  sayPhrases([{ id: 'now-left', text: 'Turn left' }], 'en');
  const stopped = () => sound.calls.filter(([name]) => name === 'stopSpeaking').length;
  const before = stopped();
  lesson.unmount();
  expect(stopped() - before).toBe(silences);
});
