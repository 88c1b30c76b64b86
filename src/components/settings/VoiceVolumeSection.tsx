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
import { ScreenNote, ScreenRow, ScreenSection } from '../../theme/section';
import { SwitchRow } from '../../theme/settingRows';
import { LevelSlider } from '../../theme/slider';
import { T } from '../../theme/text';

/** Volumes go from 0 to 1. */
const LEVELS = 10;

/** How the route is spoken; each choice is heard at once. */
export function VoiceVolumeSection() {
  const { t, language } = useT();
  const level = Math.round(LEVELS * useVoiceVolume());
  const name = useVoiceName();
  const fewer = useFewerAnnouncements();

  const playSample = () => {
    hushVoice();
    sayPhrases([{ id: 'now-left', text: t('mLeft') }], language);
  };
  return (
    <ScreenSection title={t('routeVoice')} plain>
      <ScreenRow
        labelKey="voiceVolumeLevel"
        value={level > 0 ? `${(100 / LEVELS) * level}%` : t('voiceVolumeOff')}
      />
      <LevelSlider
        value={level}
        min={0}
        max={LEVELS}
        step={1}
        label={t('voiceVolume')}
        onValueChange={next => {
          if (next !== level) saveVoiceVolume(next / LEVELS);
        }}
        onRelease={last => {
          if (last > 0) playSample();
        }}
      />
      <ScreenNote>{t(level > 0 ? 'voiceVolumeNote' : 'voiceVolumeOffNote')}</ScreenNote>
      {level > 0 && (
        <>
          <T size={14}>{t('voiceName')}</T>
          <Segmented
            value={name}
            onChange={next => {
              saveVoiceName(next);
              playSample();
            }}
            options={[
              { value: 'female', label: t('voiceFemale') },
              { value: 'male', label: t('voiceMale') },
            ]}
          />
          <SwitchRow label={t('fewerAnnouncements')} value={fewer} onValueChange={saveFewerAnnouncements} />
          <ScreenNote>{t('fewerAnnouncementsNote')}</ScreenNote>
        </>
      )}
    </ScreenSection>
  );
}
