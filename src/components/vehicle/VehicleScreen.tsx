/*
 * Joins the link's snapshot to the controls for connecting, changing and forgetting an adapter.
 * The snapshot flows down into the card, the picker and the firmware button, and presses flow back
 * as calls on the link, whose outcome arrives with a later snapshot. The one local state is
 * whether the picker is open although an adapter is active; without an active one it is open
 * anyway.
 */
import { useState } from 'react';
import { useT } from '../../i18n/provider';
import { showAlert } from '../../platform/dialogs';
import { useScreens } from '../../platform/screens';
import { shareText } from '../../platform/share';
import { useDevSettings, useRuntime, useVehicleLinkSnapshot } from '../../providers/runtime';
import { ActionRow, ScreenAction } from '../../theme/buttons';
import { ScreenContent } from '../../theme/page';
import { releaseUpdaterHold } from '../../vehicle/adapters/firmware';
import { firmwareUpdaterFor } from '../../vehicle/adapters/profiles';
import type { LinkDevice } from '../../vehicle/link/linkSnapshot';
import { AdapterCard } from './AdapterCard';
import { AdapterPicker } from './AdapterPicker';
import { gattDumpOf } from './carTexts';
import { useEmulatorLink } from './useEmulatorLink';

/** The adapter and the car behind it. */
export function VehicleScreen() {
  const { t } = useT();
  useEmulatorLink();
  return (
    <ScreenContent title={t('vehicle')}>
      <CarDetails />
    </ScreenContent>
  );
}

function CarDetails() {
  const { t } = useT();
  const { link } = useRuntime();
  const { link: state, devices, activeDeviceId, error } = useVehicleLinkSnapshot();
  const { showEmulators } = useDevSettings();
  const [isChanging, setChanging] = useState(false);
  // Nobody but a developer wants to find a made-up drive behind "Connect".
  const leftOut = showEmulators ? [] : ['emulator'];
  const offered = devices.filter(({ transport }) => !leftOut.includes(transport));
  // The same exclusions go to the list, to this preview and to autoConnect, so that the card does
  // not offer an adapter the list hides.
  const nextId = link.nextAdapter(leftOut);
  const gattDump = gattDumpOf(error);

  // A connection the driver asks for ends a hold left for the updater app, and closes the picker.
  const connect = (id: string) => {
    setChanging(false);
    releaseUpdaterHold();
    void link.connect(id);
  };
  // With an active adapter that one is tried again; otherwise the link picks one itself.
  const connectAgain = () => {
    if (activeDeviceId !== null) return connect(activeDeviceId);
    releaseUpdaterHold();
    void link.autoConnect(leftOut, { byDriver: true });
  };
  const choose = (device: LinkDevice) => {
    // A press on the adapter in use does nothing, unless its link failed: then it is a new
    // attempt.
    if (device.id === activeDeviceId && state !== 'error') return;
    // Remembered and recognised devices connect at once. An 'unknown' speaker, say, first brings
    // up the question, and only "yes" connects.
    if (device.rank !== 'unknown' && device.rank !== 'non-elm') return connect(device.id);
    showAlert(device.name ?? device.id, t('tryAnyway'), [
      { text: t('no'), style: 'cancel' },
      { text: t('yes'), onPress: () => connect(device.id) },
    ]);
  };

  return (
    <>
      <AdapterCard next={offered.find(({ id }) => id === nextId)} onConnect={connectAgain} />
      {gattDump && (
        <ScreenAction secondary labelKey="copyGattDump" onPress={() => void shareText(gattDump)} />
      )}
      {activeDeviceId !== null && (
        <ActionRow>
          <ScreenAction compact secondary labelKey="changeAdapter" onPress={() => setChanging(!isChanging)} />
          <ScreenAction compact secondary labelKey="forget" onPress={() => link.forget(activeDeviceId)} />
        </ActionRow>
      )}
      <FirmwareCheck />
      {(activeDeviceId === null || isChanging) && <AdapterPicker devices={offered} onSelect={choose} />}
    </>
  );
}

function FirmwareCheck() {
  const { push } = useScreens();
  const { adapter, activeDeviceId } = useVehicleLinkSnapshot();
  const updater = adapter && firmwareUpdaterFor({ id: adapter.deviceId, name: adapter.name });
  // The adapter's details alone are not enough: without an active device there is nothing to lend.
  if (!updater || activeDeviceId === null) return null;
  // '1' selects the text for a repeated check, and an empty name makes FirmwareScreen use its
  // general wording.
  const params = { updater, adapter: adapter.name ?? '', again: '1' };
  return (
    <ScreenAction
      secondary
      icon="system_update"
      labelKey="fwCheck"
      onPress={() => push('/adapter-firmware', params)}
    />
  );
}
