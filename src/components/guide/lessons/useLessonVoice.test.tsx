// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { I18nProvider } from '../../../i18n/provider';
import { fake } from '../../../platform/sound.memory';
import { sayPhrases } from '../../../services/voice/voice';
import { CAR, PLACES, plan } from '../town/lessonTown';
import { useLessonVoice } from './useLessonVoice';

it('silences what it has said itself, and nothing that belongs to the drive', () => {
  const stopped = () => fake.calls.filter(([name]) => name === 'stopSpeaking').length;
  const open = () => renderHook(useLessonVoice, { wrapper: I18nProvider });

  const quiet = open();
  sayPhrases([{ id: 'now-left', text: 'Turn left' }], 'en');
  act(() => quiet.result.current.hush());
  quiet.unmount();
  expect(stopped()).toBe(0);

  const talking = open();
  act(() => talking.result.current.say(plan(CAR, PLACES[1].at, 0, 1)));
  const before = stopped();
  talking.unmount();
  expect(stopped()).toBe(before + 1);
});
