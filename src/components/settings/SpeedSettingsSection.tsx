/*
 * Shows the speed warnings' settings and stores each change as it is made. The values come from
 * `useSpeedPreferences`, and both switches and the margin go back through the one `save`, so the
 * section keeps no state.
 */
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { SPEED_MARGINS_KPH, type SpeedMarginKph } from '../../services/speed/speedMargins';
import { saveSpeedPreferences, useSpeedPreferences } from '../../services/speed/speedPreferences';
import { Segmented } from '../../theme/buttons';
import { ScreenNote, ScreenSection } from '../../theme/section';
import { SwitchRow } from '../../theme/settingRows';
import { T } from '../../theme/text';
import { settleOrTell } from './settleOrTell';

/** What the driver is warned of, and from which speed on. */
export function SpeedSettingsSection() {
  const { t } = useT();
  // `Segmented` works with strings and the preference is a number, so the margin is turned both
  // ways: 20 is shown as '20', and a press on it saves `Number('20')`, again 20. The cast holds
  // because the options are made from `SPEED_MARGINS_KPH` alone.
  const { limitChime, cameras, marginKph } = useSpeedPreferences();
  // Each caller names only the setting it changes; the others are left out of the change.
  const save = (change: Parameters<typeof saveSpeedPreferences>[0]) =>
    void settleOrTell(() => saveSpeedPreferences(change));
  return (
    <ScreenSection title={t('speedSection')} plain>
      <SwitchRow
        label={t('speedLimitSetting')}
        value={limitChime}
        onValueChange={on => save({ limitChime: on })}
      />
      <ScreenNote>{t('speedLimitNote')}</ScreenNote>
      <SwitchRow label={t('cameraSetting')} value={cameras} onValueChange={on => save({ cameras: on })} />
      <ScreenNote>{t('cameraNote')}</ScreenNote>
      <T size={14}>{t('speedMarginSetting')}</T>
      <Segmented
        value={String(marginKph)}
        label={t('speedMarginSetting')}
        onChange={margin => save({ marginKph: Number(margin) as SpeedMarginKph })}
        options={SPEED_MARGINS_KPH.map(kph => ({
          value: String(kph),
          label: fill(t('speedMarginOption'), { n: kph }),
        }))}
      />
      <ScreenNote>{t('speedMarginNote')}</ScreenNote>
    </ScreenSection>
  );
}
