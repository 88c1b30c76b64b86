// @vitest-environment happy-dom
import { renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { I18nProvider } from '../../../i18n/provider';
import { fake as sound } from '../../../platform/sound.memory';
import { sayPhrases } from '../../../services/voice/voice';
import { CAR, PLACES, plan } from '../town/lessonTown';
import { useLessonVoice } from './useLessonVoice';

/**
 * The calls add up in the shared fake, so the test compares two counts instead of reading one.
 */
const stopped = () => sound.calls.filter(([name]) => name === 'stopSpeaking').length;

it.each([
  { volumes: [], next: 'silence', stops: 0 },
  { volumes: [1], next: 'silence', stops: 1 },
  { volumes: [1], next: 'a real turn', stops: 0 },
  { volumes: [1, 0], next: 'silence', stops: 1 },
])('cuts off its own sample when it is left, and no real turn: %o', ({ volumes, next, stops }) => {
  // A fresh mount for each case starts with nothing to silence.
  const lesson = renderHook(useLessonVoice, { wrapper: I18nProvider });
  for (const volume of volumes) lesson.result.current.say(plan(CAR, PLACES[1].at, 0, 1), volume);
  if (next === 'a real turn') sayPhrases([{ id: 'now-left', text: 'Turn left' }], 'en');
  // Counted after all speaking, so that only the stops caused by leaving the lesson make up the
  // difference.
  const before = stopped();
  lesson.unmount();
  expect(stopped() - before).toBe(stops);
});
