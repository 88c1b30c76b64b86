/*
 * Sets the volume, the voice and how much is announced, with a spoken sample after a change of
 * volume or voice. The slider counts in steps while the service stores a share of `LOUDEST`, so
 * the level is converted on the way in and out. At level 0 the other choices are hidden.
 */
import { useT } from '../../i18n/provider';
import { hushVoice, sayPhrases } from '../../services/voice/voice';
import {
  saveFewerAnnouncements,
  saveVoiceName,
  saveVoiceVolume,
  useFewerAnnouncements,
  useVoiceName,
  useVoiceVolume,
} from '../../services/voice/voiceSettings';
import { Segmented } from '../../theme/buttons';
import { ScreenNote, ScreenSection } from '../../theme/section';
import { SwitchRow } from '../../theme/settingRows';
import { T } from '../../theme/text';
import { settleOrTell } from './settleOrTell';
import { LOUDEST, VolumeLevel } from './VolumeLevel';

/** How the route is spoken; each choice is heard at once. */
export function VoiceVolumeSection() {
  const { t, language } = useT();
  // A stored 0.8 gives level 8, and level 6 is stored as 0.6. Rounding keeps the slider on whole
  // steps.
  const level = Math.round(LOUDEST * useVoiceVolume());
  const name = useVoiceName();
  const fewer = useFewerAnnouncements();

  // Hushes before it speaks; the other way round the sample itself would be hushed.
  const playSample = () => {
    hushVoice();
    sayPhrases([{ id: 'now-left', text: t('mLeft') }], language);
  };
  return (
    <ScreenSection title={t('routeVoice')} plain>
      <VolumeLevel
        level={level}
        note="voiceVolumeNote"
        onChange={next => void settleOrTell(() => saveVoiceVolume(next / LOUDEST))}
        onRelease={last => {
          // Goes by the level let go of, since `level` is from the last render. Released at 0, it
          // stays silent.
          if (last > 0) playSample();
        }}
      />
      {level > 0 && (
        <>
          <T size={14}>{t('voiceName')}</T>
          <Segmented
            value={name}
            label={t('voiceName')}
            onChange={next => {
              // Handed over before the sample is asked for, though not awaited.
              void settleOrTell(() => saveVoiceName(next));
              playSample();
            }}
            options={[
              { value: 'female', label: t('voiceFemale') },
              { value: 'male', label: t('voiceMale') },
            ]}
          />
          <SwitchRow
            label={t('fewerAnnouncements')}
            value={fewer}
            onValueChange={on => void settleOrTell(() => saveFewerAnnouncements(on))}
          />
          <ScreenNote>{t('fewerAnnouncementsNote')}</ScreenNote>
        </>
      )}
    </ScreenSection>
  );
}
