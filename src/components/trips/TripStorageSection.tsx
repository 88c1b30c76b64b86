import { useState } from 'react';
import { useT } from '../../i18n/provider';
import { fmtBytes } from '../../i18n/valueTexts';
import { useRecorderSnapshot, useRuntime } from '../../providers/runtime';
import { ScreenNote, ScreenRow, ScreenSection } from '../../theme/section';
import { LevelSlider } from '../../theme/slider';
import { bytesUsed } from '../../triplog/tripIndex';
import { STORAGE_STEPS_GB, storageStepOf, storageText } from './storageSteps';

/** How much room the trip files may take. */
export function TripStorageSection() {
  const { t } = useT();
  const { recorder } = useRuntime();
  const { settings, trips, current } = useRecorderSnapshot();
  const stored = storageStepOf(settings.storageLimitGb);
  const [dragged, drag] = useState<number | null>(null);
  const step = dragged ?? stored;

  // Logs over the limit are soon deleted: it must not pass the steps on the way, nor change when the finger only rests.
  const release = (last: number) => {
    if (last !== stored) recorder.updateSettings({ storageLimitGb: STORAGE_STEPS_GB[last] });
    drag(null);
  };
  const shown = storageText(STORAGE_STEPS_GB[step]);
  return (
    <ScreenSection title={t('tripStorage')} plain>
      <ScreenRow labelKey="tripStorageLimit" value={shown} />
      <LevelSlider
        value={step}
        min={0}
        max={STORAGE_STEPS_GB.length - 1}
        step={1}
        label={t('tripStorageLimit')}
        valueText={shown}
        onValueChange={drag}
        onRelease={release}
      />
      <ScreenRow labelKey="tripStorageUsed" value={fmtBytes(bytesUsed(trips, current))} />
      <ScreenNote>{t('tripStorageNote')}</ScreenNote>
    </ScreenSection>
  );
}
