import { type ReactNode, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { build } from '../../platform/device';
import { positionShare, type ShareSetup } from '../../platform/modules/positionShare';
import { startActivity } from '../../platform/screens';
import type { IconName } from '../../platform/symbolIcon';
import { useDevSettings, useRuntime, useShareSnapshot } from '../../providers/runtime';
import { ScreenAction } from '../../theme/buttons';
import { Icon } from '../../theme/icon';
import { ScreenContent } from '../../theme/page';
import { type ToneName, usePalette } from '../../theme/palette';
import { ScreenCard, ScreenNote, ScreenSection, SectionLabel } from '../../theme/section';
import { SwitchRow } from '../../theme/settingRows';
import { T } from '../../theme/text';
import { settleOrTell } from '../settings/settleOrTell';
import { shareStatus } from './shareStatus';

/** Lets other navigation apps have the car's position, and leads through what the phone wants for it. */
export function NavigatorsScreen() {
  const { t } = useT();
  const { share } = useRuntime();
  const { setup } = useShareSnapshot();
  useEffect(() => share.recheck(), [share]);
  return (
    <ScreenContent title={t('navShareTitle')}>
      <ScreenNote>{t('navShareIntro')}</ScreenNote>
      <Sharing />
      {setup && <SetupSteps setup={setup} />}
      {setup && <OpenNavigators installed={setup.navigators} />}
      <ScreenSection title={t('navShareHowTitle')} plain>
        <ScreenNote>{t('navShareHowOpenFirst')}</ScreenNote>
        <ScreenNote>{t('navShareHowEnd')}</ScreenNote>
        <ScreenNote>{t('navShareHowFrozen')}</ScreenNote>
        <ScreenNote>{t('navShareHowDevOptions')}</ScreenNote>
        <ScreenNote>{t('navShareHowTaxi')}</ScreenNote>
      </ScreenSection>
    </ScreenContent>
  );
}

const CHECK_RESULTS: Record<'ok' | 'other' | 'none', [TextKey, ToneName]> = {
  ok: ['navShareCheckOk', 'ok'],
  other: ['navShareCheckOther', 'warn'],
  none: ['navShareCheckNone', 'warn'],
};

function Sharing() {
  const { t } = useT();
  const palette = usePalette();
  const { share, setDevSettings } = useRuntime();
  const snapshot = useShareSnapshot();
  const { positionShare: isWanted } = useDevSettings();
  const [check, setCheck] = useState<keyof typeof CHECK_RESULTS | null>(null);
  const isSharing = snapshot.state === 'sharing';
  const nowMs = useSecondsWhile(isSharing);
  const status = shareStatus(snapshot, { nowMs, isBrowser: build.platform === 'web', t });
  const [result, tone] = check ? CHECK_RESULTS[check] : [];
  return (
    <ScreenCard>
      <SwitchRow
        label={t('navShareSwitch')}
        value={isWanted}
        onValueChange={on => void settleOrTell(() => setDevSettings({ positionShare: on }))}
      />
      {status && <ScreenNote color={status.tone && palette[status.tone].c}>{status.text}</ScreenNote>}
      {isSharing && (
        <ScreenAction
          labelKey="navShareCheck"
          secondary
          compact
          onPress={() => void share.verify().then(setCheck)}
        />
      )}
      {isSharing && result && tone && <ScreenNote color={palette[tone].c}>{t(result)}</ScreenNote>}
    </ScreenCard>
  );
}

/** The time, which moves on every second while it matters. */
function useSecondsWhile(matters: boolean): number {
  const [nowMs, setNowMs] = useState(Date.now);
  useEffect(() => {
    if (!matters) return;
    const timer = setInterval(() => setNowMs(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [matters]);
  return nowMs;
}

function SetupSteps({ setup }: { setup: ShareSetup }) {
  const { t } = useT();
  const { mockLocationApp, playServices } = setup;
  // Some phones say no although the choice, which needs them, is made.
  const hasOptions = setup.developerOptions || mockLocationApp;
  return (
    <View style={styles.steps}>
      <SectionLabel>{t('navShareStepsTitle')}</SectionLabel>
      <Step done={hasOptions} title={t('navShareStepDeveloper')} note={t('navShareStepDeveloperNote')}>
        <SettingsAction labelKey="navShareOpenAbout" page="DEVICE_INFO_SETTINGS" />
      </Step>
      <Step done={mockLocationApp} title={t('navShareStepMock')} note={t('navShareStepMockNote')}>
        <SettingsAction
          labelKey="navShareOpenDeveloper"
          page="APPLICATION_DEVELOPMENT_SETTINGS"
          disabled={!hasOptions}
        />
      </Step>
      {!playServices && (
        <Step
          done={false}
          icon="gpp_maybe"
          title={t('navShareStepPlay')}
          note={t('navShareStepPlayMissing')}
        />
      )}
    </View>
  );
}

interface StepProps {
  done: boolean;
  title: string;
  note: string;
  /** Marks a step that the driver can't take. */
  icon?: IconName;
  /** Helps with the step until it is done. */
  children?: ReactNode;
}

function Step({ done, title, note, icon, children }: StepProps) {
  const { ok, warn, text2 } = usePalette();
  const color = done ? ok.c : icon ? warn.c : text2;
  return (
    <ScreenCard>
      <View style={styles.step}>
        <Icon name={icon ?? (done ? 'check_circle' : 'radio_button_unchecked')} size={22} color={color} />
        <View style={styles.texts}>
          <T w="medium" size={15}>
            {title}
          </T>
          <ScreenNote>{note}</ScreenNote>
        </View>
      </View>
      {!done && children}
    </ScreenCard>
  );
}

function SettingsAction({
  labelKey,
  page,
  disabled,
}: {
  labelKey: TextKey;
  /** The page of the phone's settings, by Android's name for it. */
  page: string;
  disabled?: boolean;
}) {
  const { share } = useRuntime();
  const open = async () => {
    try {
      await startActivity?.({ action: `android.settings.${page}` });
    } catch (error) {
      console.warn('the settings do not open', error);
    }
    share.recheck();
  };
  return (
    <ScreenAction
      labelKey={labelKey}
      icon="open_in_new"
      secondary
      compact
      disabled={disabled}
      onPress={() => void open()}
    />
  );
}

const NAVIGATORS: [packageName: string, label: TextKey][] = [
  ['com.waze', 'navShareOpenWaze'],
  ['com.google.android.apps.maps', 'navShareOpenMaps'],
];

function OpenNavigators({ installed }: { installed: readonly string[] }) {
  const known = NAVIGATORS.filter(([packageName]) => installed.includes(packageName));
  if (known.length === 0) return null;
  return (
    <View style={styles.navigators}>
      {known.map(([packageName, label]) => (
        <ScreenAction
          key={packageName}
          labelKey={label}
          icon="open_in_new"
          secondary
          compact
          onPress={() => positionShare?.openApp(packageName)}
        />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  steps: { gap: 8 },
  step: { flexDirection: 'row', gap: 12 },
  texts: { flex: 1, gap: 4 },
  navigators: { gap: 8 },
});
