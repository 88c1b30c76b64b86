/*
 * Draws the settings page as a column of sections, each with its own hooks and no props shared
 * between them. A section shows what its service holds and hands a change back through
 * `settleOrTell`; most keep no copy, so the control moves when the service's hook gives the new
 * value. `Appearance` is the exception and holds its shown choice itself. Links out of the app, to
 * a letter or the policy, go through `openOrTell`, which shows an address if opening fails.
 * `About` also counts taps on the version row to unlock the developer tools.
 */
import { useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { MAP_CREDIT } from '../../config/mapFinish';
import { saveMapPreferences, useMapPreferences } from '../../config/mapPreferences';
import { LANGUAGE_CODES, LANGUAGES } from '../../i18n/languages';
import { useT } from '../../i18n/provider';
import { useDevSettings, useRuntime } from '../../providers/runtime';
import { installId } from '../../services/reports/deviceTags';
import { privacyPolicyUrl, STORE_BUILD, SUPPORT_EMAIL } from '../../services/settings/buildSettings';
import {
  isDeveloperUnlocked,
  loadAppearance,
  setAppearance,
  unlockDeveloper,
} from '../../services/settings/preferences';
import { ScreenAction, Segmented } from '../../theme/buttons';
import { Icon } from '../../theme/icon';
import { ScreenContent } from '../../theme/page';
import { usePalette } from '../../theme/palette';
import { ScreenNote, ScreenRow, ScreenSection } from '../../theme/section';
import { SwitchRow } from '../../theme/settingRows';
import { T } from '../../theme/text';
import { appCode, appVersion, supportMail } from './aboutApp';
import { openOrTell } from './openOrTell';
import { SpeedSettingsSection } from './SpeedSettingsSection';
import { settleOrTell } from './settleOrTell';
import { VoiceVolumeSection } from './VoiceVolumeSection';
import { WakeWithCar } from './WakeWithCar';

/** Everything that a driver can set. Each control belongs to the service that keeps its setting. */
export function SettingsScreen() {
  const { t } = useT();
  // The button for support exists only where the build has an address. The `!` inside its
  // `onPress` rests on that same check, so the two must stay together.
  return (
    <ScreenContent title={t('settings')}>
      <Language />
      <Appearance />
      <Buildings />
      <VoiceVolumeSection />
      <SpeedSettingsSection />
      <CarData />
      <WakeWithCar />
      <Privacy />
      <About />
      {SUPPORT_EMAIL && (
        <ScreenAction
          labelKey="contactSupport"
          icon="open_in_new"
          secondary
          compact
          onPress={() => openOrTell(supportMail(SUPPORT_EMAIL!), t('contactSupport'), SUPPORT_EMAIL!)}
        />
      )}
    </ScreenContent>
  );
}

/**
 * The value shown is the preference and not the language in use, as it may also be 'system'.
 * Changing it gives a new `t` to every section that calls `useT`, so the open page is redrawn in
 * the new language. The choices come from `LANGUAGE_CODES`, so a code added there appears here by
 * itself.
 */
function Language() {
  const { t, preference, setPreference } = useT();
  return (
    <ScreenSection title={t('language')} plain>
      <Segmented
        value={preference}
        label={t('language')}
        onChange={next => void settleOrTell(() => setPreference(next))}
        options={[
          { value: 'system', label: t('systemLanguage') },
          ...LANGUAGE_CODES.map(value => ({ value, label: t(LANGUAGES[value].label) })),
        ]}
      />
    </ScreenSection>
  );
}

function Appearance() {
  const { t } = useT();
  // Read on the first render only; from then on this state is what the control shows.
  const [shown, show] = useState(loadAppearance);
  return (
    <ScreenSection title={t('appearance')} plain>
      <Segmented
        value={shown}
        label={t('appearance')}
        onChange={next => {
          // Shown before it is stored, and not taken back if storing fails: the choice then still
          // stands on the page, and `settleOrTell` deals with the failure.
          show(next);
          void settleOrTell(() => setAppearance(next));
        }}
        options={[
          { value: 'system', label: t('systemLanguage') },
          { value: 'light', label: t('lightAppearance') },
          { value: 'dark', label: t('darkAppearance') },
        ]}
      />
    </ScreenSection>
  );
}

function Buildings() {
  const { t } = useT();
  // No state of its own is needed: the hook gives the new value once `saveMapPreferences` has
  // taken it. The change names just `buildings3d`.
  const { buildings3d } = useMapPreferences();
  return (
    <ScreenSection title={t('buildings3d')} plain>
      <Segmented
        value={buildings3d}
        label={t('buildings3d')}
        onChange={next => void settleOrTell(() => saveMapPreferences({ buildings3d: next }))}
        options={[
          { value: 'on', label: t('buildings3dOn') },
          { value: 'phone', label: t('buildings3dPhone') },
          { value: 'off', label: t('buildings3dOff') },
        ]}
      />
      <ScreenNote>{t('buildings3dNote')}</ScreenNote>
    </ScreenSection>
  );
}

/** What the app may read from the car's data bus. */
function CarData() {
  const { t } = useT();
  const { wheelSpeed, wheelYaw, carReports } = useDevSettings();
  // Only the one that was touched: each change that names `wheelSpeed` starts its services anew.
  const { setDevSettings } = useRuntime();
  // The type is taken from `setDevSettings` itself, so the two can't drift apart. A flip of the
  // yaw switch, for example, sends `{ wheelYaw: true }` and nothing else.
  const set = (change: Parameters<typeof setDevSettings>[0]) =>
    void settleOrTell(() => setDevSettings(change));
  // The yaw and report switches show only while `wheelSpeed` is on. Turning it off hides them but
  // sends no change for them, so they come back as the driver left them.
  return (
    <ScreenSection title={t('vehicle')} plain>
      <SwitchRow
        label={t('wheelSpeedSetting')}
        value={wheelSpeed}
        onValueChange={on => set({ wheelSpeed: on })}
      />
      <ScreenNote>{t('wheelSpeedNote')}</ScreenNote>
      {SUPPORT_EMAIL && <AskForCar address={SUPPORT_EMAIL} />}
      {wheelSpeed && (
        <>
          <SwitchRow
            label={t('wheelYawSetting')}
            value={wheelYaw}
            onValueChange={on => set({ wheelYaw: on })}
          />
          <ScreenNote>{t('wheelYawNote')}</ScreenNote>
          <SwitchRow
            label={t('carReportsSetting')}
            value={carReports}
            onValueChange={on => set({ carReports: on })}
          />
          <ScreenNote>{t('carReportsNote')}</ScreenNote>
        </>
      )}
    </ScreenSection>
  );
}

/**
 * Takes the address as a prop, so that the caller's check for a missing one holds here without a
 * further test.
 */
function AskForCar({ address }: { address: string }) {
  const { t } = useT();
  const { accent } = usePalette();
  // The space at the end parts the question from the link: JSX drops the line break between them.
  const question = `${t('wheelSpeedAsk')} `;
  // The bare address goes along as the third argument; without it a failed opening would show the
  // whole `mailto:` link, with its encoded subject and body.
  const write = () =>
    openOrTell(supportMail(address, t('wheelSpeedAskBody')), t('wheelSpeedAskLink'), address);
  return (
    <ScreenNote>
      {question}
      <T size={13} color={accent} role="link" onPress={write} style={styles.link}>
        {t('wheelSpeedAskLink')}
      </T>
    </ScreenNote>
  );
}

function Privacy() {
  const { t, language } = useT();
  const { ok } = usePalette();
  // Depends on the language in use, so it is asked for on each render. Without a policy the button
  // is left out; when opening fails, the alert shows the policy's own link, as no other address is
  // passed.
  const policy = privacyPolicyUrl(language);
  return (
    <ScreenSection title={t('privacy')} plain>
      <View style={styles.privacy}>
        <Icon name="lock" size={20} color={ok.c} />
        <T size={14} style={styles.privacyText}>
          {t(STORE_BUILD ? 'privacyMessageStore' : 'privacyMessage')}
        </T>
      </View>
      {policy && (
        <ScreenAction
          labelKey="privacyPolicy"
          icon="open_in_new"
          secondary
          compact
          onPress={() => openOrTell(policy, t('privacyPolicy'))}
        />
      )}
    </ScreenSection>
  );
}

function About() {
  const { t } = useT();
  const { isUnlocked, tap } = useHiddenUnlock();
  // Worked out once per visit, so the redraw after unlocking doesn't ask for the build again.
  const [version] = useState(() => appVersion(t));
  // Nothing gives the version row away as a button: it is no element of its own for screen
  // readers, is skipped by the Tab key and keeps the usual cursor.
  return (
    <ScreenSection title={t('about')}>
      <Pressable onPress={tap} accessible={false} tabIndex={-1} style={styles.hidden}>
        <ScreenRow labelKey="appVersion" value={version} />
      </Pressable>
      {isUnlocked && (
        <View style={styles.unlocked}>
          <ScreenNote>{t('developerUnlocked')}</ScreenNote>
        </View>
      )}
      <ScreenRow labelKey="appCode" value={appCode(t)} />
      <ScreenRow labelKey="supportCode" value={installId()} />
      <ScreenRow labelKey="mapData" value={MAP_CREDIT} />
    </ScreenSection>
  );
}

/**
 * All within one visit to the page: four taps, leaving, and six more don't unlock; the next one
 * does.
 */
const TAPS_TO_UNLOCK = 7;

/** Builds from an app store show the developer tools only to those who were told how. */
function useHiddenUnlock() {
  // A ref, because the count is never drawn and needs no render. It starts at 0 whenever the
  // section is mounted.
  const taps = useRef(0);
  // Starts as false even when the tools were unlocked earlier, so the message shows only on the
  // visit in which the last tap was made.
  const [isUnlocked, setUnlocked] = useState(false);
  const tap = () => {
    // Taps don't count in other builds, nor once the tools are unlocked, so `unlockDeveloper`
    // isn't called again.
    if (!STORE_BUILD || isDeveloperUnlocked()) return;
    taps.current += 1;
    if (taps.current < TAPS_TO_UNLOCK) return;
    unlockDeveloper();
    setUnlocked(true);
  };
  return { isUnlocked, tap };
}

/**
 * The cast to `object` on `hidden` lets `cursor: 'auto'` past the style types. `flex: 1` on
 * `privacyText` makes long text wrap beside the lock.
 */
const styles = StyleSheet.create({
  link: { textDecorationLine: 'underline' },
  privacy: { flexDirection: 'row', gap: 12 },
  privacyText: { flex: 1, lineHeight: 20 },
  hidden: { ...({ cursor: 'auto' } as object) },
  unlocked: { paddingVertical: 12 },
});
