import { useT } from '../../i18n/provider';
import { useDevSettings, useRuntime } from '../../providers/runtime';
import { ScreenContent } from '../../theme/page';
import { ScreenSection } from '../../theme/section';
import { CycleRow, SwitchRow } from '../../theme/settingRows';

const RPM_PERIODS_S = [2, 5, 10];

/** Test switches, which turn the running services at once. */
export function DeveloperScreen() {
  const { t } = useT();
  return (
    <ScreenContent title={t('developer')}>
      <TestSettings />
    </ScreenContent>
  );
}

const SWITCHES = [
  { setting: 'showEmulators', label: 'showEmulators' },
  { setting: 'showParticles', label: 'showParticles' },
  { setting: 'outageButton', label: 'outageButton' },
  { setting: 'phoneOnly', label: 'phoneOnlySetting' },
] as const;

function TestSettings() {
  const { t } = useT();
  const settings = useDevSettings();
  const { setDevSettings } = useRuntime();
  return (
    <ScreenSection title={t('developerSettings')} plain>
      {SWITCHES.map(({ setting, label }) => (
        <SwitchRow
          key={setting}
          label={t(label)}
          value={settings[setting]}
          onValueChange={on => setDevSettings({ [setting]: on })}
        />
      ))}
      <CycleRow
        labelKey="rpmPeriod"
        value={settings.rpmPeriodS}
        options={RPM_PERIODS_S}
        format={seconds => `${seconds} s`}
        onChange={rpmPeriodS => setDevSettings({ rpmPeriodS })}
      />
    </ScreenSection>
  );
}
