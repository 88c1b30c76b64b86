/*
 * Draws the developer page in three parts: settings, tools and emulated cars. The settings are
 * written through the runtime and read back through a hook, so switching the emulators on in the
 * first part makes the buttons of the last one appear on the same page. The tools either open
 * another screen or act on the running app, and the one that ends it asks first.
 */
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { showAlert } from '../../platform/dialogs';
import { PlatformError } from '../../platform/errors';
import { type CarKind, openCarScreen } from '../../platform/modules/carScreen';
import { sensorCapture } from '../../platform/modules/sensorCapture';
import { useScreens } from '../../platform/screens';
import { useDevSettings, useRuntime, useVehicleLinkValue } from '../../providers/runtime';
import { ScreenAction } from '../../theme/buttons';
import { ScreenContent } from '../../theme/page';
import { ScreenSection } from '../../theme/section';
import { CycleRow, SwitchRow } from '../../theme/settingRows';
import { resetFirmwareAsked } from '../../vehicle/adapters/firmware';
import { settleOrTell } from '../settings/settleOrTell';

/**
 * The row steps through these in order and goes from 10 back to 2.
 */
const RPM_PERIODS_S = [2, 5, 10];
/** By then the trip log has written down why the app ends. */
const KILL_AFTER_MS = 1500;

/** Test switches, which turn the running services at once, and the ways to the other tools. */
export function DeveloperScreen() {
  const { t } = useT();
  return (
    <ScreenContent title={t('developer')}>
      <TestSettings />
      <Tools />
      <CarScreens />
    </ScreenContent>
  );
}

/**
 * The setting is the key that is stored, the label the key of its text; the two differ for
 * phoneOnly. The literal types let both be used as keys without a cast.
 */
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
  // A change holds only the key that was touched, so the other settings stay as they are.
  const set = (change: Parameters<typeof setDevSettings>[0]) =>
    void settleOrTell(() => setDevSettings(change));
  return (
    <ScreenSection title={t('developerSettings')} plain>
      {SWITCHES.map(({ setting, label }) => (
        <SwitchRow
          key={setting}
          label={t(label)}
          value={settings[setting]}
          onValueChange={on => set({ [setting]: on })}
        />
      ))}
      <CycleRow
        labelKey="rpmPeriod"
        value={settings.rpmPeriodS}
        options={RPM_PERIODS_S}
        format={seconds => `${seconds} s`}
        onChange={rpmPeriodS => set({ rpmPeriodS })}
      />
    </ScreenSection>
  );
}

function Tools() {
  const { t } = useT();
  const { push } = useScreens();
  const { recorder } = useRuntime();
  // A chosen adapter is enough here, even without a session: the terminal screen tells by itself
  // when the adapter can't be reached.
  const hasAdapter = useVehicleLinkValue(({ activeDeviceId }) => Boolean(activeDeviceId));

  const endAsSystem = () => {
    // The marker has to come before the timer starts: the end of the process leaves no later
    // chance to record the reason.
    recorder.marker('developer: the app ended as the system would');
    // The timer does not belong to the screen, so leaving the page within the 1.5 s does not call
    // it off.
    setTimeout(() => sensorCapture.simulateSystemKill(), KILL_AFTER_MS);
  };
  return (
    <>
      <ScreenAction
        labelKey="elmTerminal"
        secondary
        disabled={!hasAdapter}
        onPress={() => push('/debug-terminal')}
      />
      <ScreenAction labelKey="uiGallery" secondary onPress={() => push('/more/ui-gallery')} />
      <ScreenAction
        labelKey="simulateKill"
        secondary
        onPress={() =>
          showAlert(t('simulateKill'), t('simulateKillBody'), [
            { text: t('cancel'), style: 'cancel' },
            { text: t('simulateKillGo'), style: 'destructive', onPress: endAsSystem },
          ])
        }
      />
      <ScreenAction
        labelKey="fwResetAsked"
        secondary
        onPress={() => {
          // There is nothing to confirm: the reset is done first, and the alert only reports it.
          resetFirmwareAsked();
          showAlert(t('fwResetAsked'), t('fwResetAskedDone'));
        }}
      />
    </>
  );
}

const CARS = [
  { kind: 'androidAuto', name: 'Android Auto' },
  { kind: 'carPlay', name: 'CarPlay' },
] as const;

/** Emulated cars that show the app on their own screens, where the device has room for a second window. */
function CarScreens() {
  const { t } = useT();
  const { showEmulators } = useDevSettings();
  // Both conditions must hold: a platform that can open the window, and the setting. The hooks
  // stand above this return so that they run on each render.
  if (!openCarScreen || !showEmulators) return null;
  const open = (kind: CarKind) => {
    try {
      // The component has already returned where this is null, hence the assertion.
      openCarScreen!(kind);
    } catch (error) {
      // Only a refused window is something to tell the user. Other errors are thrown on, so that a
      // fault in opening the screen is not shown as a blocked window.
      if (!(error instanceof PlatformError) || error.kind !== 'denied') throw error;
      showAlert(t('carScreenBlocked'), t('carScreenBlockedBody'));
    }
  };
  return CARS.map(({ kind, name }) => (
    <ScreenAction
      key={kind}
      label={fill(t('openCarScreen'), { car: name })}
      icon="open_in_new"
      secondary
      // At once: browsers open a window only within the tap.
      onPress={() => open(kind)}
    />
  ));
}
