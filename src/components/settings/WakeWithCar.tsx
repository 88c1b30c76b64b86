/*
 * Lets the driver turn waking by the car on or off and see which devices do it. State and actions
 * come from `useWakeSetup`; turning on also passes the adapter known from the vehicle link, if
 * there is one.
 */
import { useT } from '../../i18n/provider';
import { useRuntime } from '../../providers/runtime';
import { knownAdapter, useWakeSetup } from '../../services/vehicle-wake/wakeSetup';
import { ScreenAction } from '../../theme/buttons';
import { ScreenNote, ScreenRow, ScreenSection } from '../../theme/section';
import { SwitchRow } from '../../theme/settingRows';

/** Lets the car start the app, on phones that can be woken. */
export function WakeWithCar() {
  const { t } = useT();
  const { link, wakeSetup } = useRuntime();
  const { supported, on, busy, devices, locationAlways, ...setup } = useWakeSetup(wakeSetup);
  // Stands after the hooks, which must run on every render.
  if (!supported) return null;

  const turn = (wanted: boolean) => {
    // The link is read at the moment of the flip, so the newest adapter is used; it may be null.
    if (wanted) void setup.turnOn(knownAdapter(link.getSnapshot()));
    else setup.turnOff();
  };
  // While `busy`, the switch already stands at on. `locationAlways` has three cases: null shows no
  // location row, true the row alone, and false the row with a button to allow it.
  return (
    <>
      <ScreenSection title={t('wakeTitle')} plain>
        <SwitchRow label={t('wakeAdd')} value={on || busy} onValueChange={turn} />
        {devices.map(({ address, name }) => (
          <ScreenRow key={address} label={name || address} value={t('wakeOn')} />
        ))}
        {on && locationAlways !== null && (
          <ScreenRow
            labelKey="wakeLocationRow"
            value={t(locationAlways ? 'wakeLocationAllowed' : 'wakeLocationNotAllowed')}
          />
        )}
      </ScreenSection>
      {on && locationAlways === false && (
        <ScreenAction
          labelKey="wakeAllowLocation"
          icon="my_location"
          onPress={() => void setup.allowLocation()}
        />
      )}
      <ScreenNote>{t('wakeNote')}</ScreenNote>
    </>
  );
}
