import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { ScreenNote, ScreenRow } from '../../theme/section';
import { LevelSlider } from '../../theme/slider';

/** The level at which the voice is as loud as the phone. */
export const LOUDEST = 10;

interface VolumeLevelProps {
  /** Steps; 0 is off. */
  level: number;
  /** Stands below the level while the voice isn't off. */
  note: TextKey;
  /** Called only with levels that are new. */
  onChange(level: number): void;
  onRelease(level: number): void;
}

/** Sets how loud the route is spoken. */
export function VolumeLevel({ level, note, onChange, onRelease }: VolumeLevelProps) {
  const { t } = useT();
  const shown = level > 0 ? `${(100 / LOUDEST) * level}%` : t('voiceVolumeOff');
  return (
    <>
      <ScreenRow labelKey="voiceVolumeLevel" value={shown} />
      <LevelSlider
        value={level}
        min={0}
        max={LOUDEST}
        step={1}
        label={t('voiceVolume')}
        valueText={shown}
        onValueChange={next => {
          if (next !== level) onChange(next);
        }}
        onRelease={onRelease}
      />
      <ScreenNote>{t(level > 0 ? note : 'voiceVolumeOffNote')}</ScreenNote>
    </>
  );
}
