import { json, storedValue } from '../../platform/observable';
import { silenced } from '../../platform/sound';
import type { VoiceName } from './playback/voiceQueue';
import { hushVoice, setVoiceName, setVoiceVolume } from './voice';

const volume = storedValue(
  'route.voice.volume',
  json(0.8, stored => stored >= 0 && stored <= 1),
);
const muted = storedValue('route.voice.muted', json(false));
const name = storedValue(
  'route.voice.name',
  json<VoiceName>('female', stored => stored === 'female' || stored === 'male'),
);
const fewer = storedValue('route.voice.fewer', json(false));

export const { get: loadVoiceVolume, subscribe: subscribeVoiceVolume, useValue: useVoiceVolume } = volume;
export const { get: loadVoiceMuted, subscribe: subscribeVoiceMuted } = muted;
export const { get: loadVoiceName, useValue: useVoiceName } = name;
export const {
  get: loadFewerAnnouncements,
  set: saveFewerAnnouncements,
  useValue: useFewerAnnouncements,
} = fewer;

/** What a player is given for a volume: ears hear loudness by ratios. */
export function gainOf(volume: number): number {
  return volume * volume;
}

// The voice follows before anything is stored: with a full phone that fails.

export function saveVoiceVolume(next: number): void {
  setVoiceVolume(gainOf(next));
  if (next === 0) hushVoice();
  volume.set(next);
}

export function saveVoiceMuted(next: boolean): void {
  if (next) hushVoice();
  muted.set(next);
}

export function saveVoiceName(next: VoiceName): void {
  setVoiceName(next);
  name.set(next);
}

/** Whether the voice is muted, and the button that changes it. */
export function useVoiceMuted(): [isMuted: boolean, toggle: () => void] {
  return [muted.useValue(), toggleVoiceMuted];
}

const toggleVoiceMuted = () => saveVoiceMuted(!muted.get());

/** The same for a button: a voice that the device silences looks muted, too, until the button is touched. */
export function useVoiceButton(): ReturnType<typeof useVoiceMuted> {
  const [isMuted, toggle] = useVoiceMuted();
  const isSilenced = silenced.useValue();
  return isSilenced && !isMuted ? [true, wakeVoice] : [isMuted, toggle];
}

const wakeVoice = () => silenced.set(false);

/** Whether warnings are to stay silent. */
export function isVoiceSilent(): boolean {
  return muted.get() || volume.get() === 0;
}

/** Gives the voice its stored volume and name, before it first speaks. */
export function applyVoiceSettings(): void {
  setVoiceVolume(gainOf(volume.get()));
  setVoiceName(name.get());
}
