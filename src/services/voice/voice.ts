import type { Language } from '../../i18n/languages';
import { keepClips } from '../../platform/sound';
import { type VoiceName, VoiceQueue } from './playback/voiceQueue';
import { areStandIns, VOICE_CLIPS } from './voiceClips';

/** The one queue of the app. */
export const {
  sayPhrases,
  sayOnSpeaker,
  playSpeedWarning,
  hushVoice,
  setVoiceNote,
  setVoiceName,
  setVoiceVolume,
  setVoiceAsGuidance,
} = new VoiceQueue({
  voices: VOICE_CLIPS,
  areStandIns,
  speedWarning: () => require('../../../assets/sounds/speed-warning.mp3'),
  leadIn: () => require('../../../assets/sounds/lead-in.mp3'),
});

/** Keeps the clips of one voice on the device, so that it speaks without a network. */
export function keepVoice(language: Language, name: VoiceName): Promise<void> {
  const clips = Object.values(VOICE_CLIPS[language][name]);
  return keepClips(clips.flatMap(clip => clip?.() ?? []));
}
