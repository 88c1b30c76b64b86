/*
 * Draws the list of adapters with the controls that look for more, and ties the search to its own
 * lifetime: mounting starts a discovery, unmounting stops it, and the buttons restart, stop or
 * widen it. What is found does not come back from those calls. The parent hands the devices in,
 * while the active id and the searching flag are read from the link.
 */
import { useEffect } from 'react';
import { useT } from '../../i18n/provider';
import { showAlert } from '../../platform/dialogs';
import { vehicleLink } from '../../platform/modules/vehicleLink';
import { startActivity } from '../../platform/screens';
import { useDevSettings, useRuntime, useVehicleLinkValue } from '../../providers/runtime';
import { ActionRow, ScreenAction } from '../../theme/buttons';
import { ScreenNote, ScreenSection } from '../../theme/section';
import type { LinkDevice } from '../../vehicle/link/linkSnapshot';
import { DeviceList } from './DeviceList';

interface AdapterPickerProps {
  devices: LinkDevice[];
  onSelect(device: LinkDevice): void;
}

/** The adapters to choose from. It searches for as long as it is there. */
export function AdapterPicker({ devices, onSelect }: AdapterPickerProps) {
  const { t } = useT();
  const { link } = useRuntime();
  const { showEmulators } = useDevSettings();
  const activeId = useVehicleLinkValue(({ activeDeviceId }) => activeDeviceId);
  const isSearching = useVehicleLinkValue(({ discovering }) => discovering);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new search brings the emulated adapters
  useEffect(() => {
    // When showEmulators flips, the cleanup stops the running search before the next one starts.
    link.startDiscovery();
    return () => link.stopDiscovery();
  }, [link, showEmulators]);

  const search = () => link.startDiscovery({ byDriver: true });
  const searchAny = () => {
    // Elsewhere the search goes on unchanged, and DeviceList merely unfolds devices it was already
    // given.
    if (vehicleLink.scanNeedsTap) link.startDiscovery({ byDriver: true, anyDevice: true });
  };
  // The order decides: system settings where activities can be started, else the same search as
  // the scan button where a scan needs a tap, else the MFi pairing. A failure of an awaited call
  // ends in an alert.
  const pair = async () => {
    try {
      if (startActivity) await startActivity({ action: 'android.settings.BLUETOOTH_SETTINGS' });
      else if (vehicleLink.scanNeedsTap) search();
      else await link.pairMfi();
    } catch (error) {
      const { code, message } = error as Error & { code?: string };
      showAlert(t('pairMfi'), code === 'mfi-not-found' ? t('mfiNotFound') : message || String(error));
    }
  };

  // Bluetooth that is merely switched off still counts, so the buttons stay.
  const hasBluetooth = vehicleLink.getBluetoothState() !== 'unsupported';
  return (
    <>
      <ScreenSection title={t('adapters')} plain>
        <DeviceList
          devices={devices}
          activeId={activeId}
          onSelect={onSelect}
          onShowOthers={hasBluetooth ? searchAny : undefined}
          emptyText={t(hasBluetooth ? 'noAdaptersFound' : 'bluetoothUnsupported')}
        />
      </ScreenSection>
      {hasBluetooth && (
        <ActionRow>
          <ScreenAction
            compact
            secondary
            labelKey={isSearching ? 'stopScan' : 'scan'}
            onPress={isSearching ? () => link.stopDiscovery() : search}
          />
          <ScreenAction compact secondary labelKey="pairMfi" onPress={() => void pair()} />
        </ActionRow>
      )}
      {startActivity && <ScreenNote>{t('pairHintAndroid')}</ScreenNote>}
    </>
  );
}
