// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { silenced } from '../../platform/sound.memory';
import './testing/clipFiles';
import { loadVoiceMuted, useVoiceButton } from './voiceSettings';

it('shows a voice as muted that the device silences, and a touch brings it back', () => {
  const { result } = renderHook(useVoiceButton);
  const looksMuted = () => result.current[0];
  const press = () => act(() => result.current[1]());
  act(() => silenced.set(true));
  expect(looksMuted()).toBe(true);
  press();
  expect([looksMuted(), loadVoiceMuted()]).toEqual([false, false]);
  press();
  expect([looksMuted(), loadVoiceMuted()]).toEqual([true, true]);
});
