import { useEffect } from 'react';
import { useScreens } from '../../platform/screens';
import { useVehicleLinkValue } from '../../providers/runtime';
import { MOVING_MPS } from '../../services/updates/updateRules';
import { firmwareNoticeDue, markFirmwareAsked } from '../../vehicle/adapters/firmware';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';

/** Tells the driver once, in a standing car, that the maker of the connected adapter has an app that updates it. */
export function useFirmwareNotice(): void {
  const { push } = useScreens();
  const adapter = useVehicleLinkValue(connectedAdapter);
  const isStanding = useVehicleLinkValue(({ lastSpeed, engine }) =>
    lastSpeed ? lastSpeed.speedMps <= MOVING_MPS : engine === 'ignition-off',
  );
  useEffect(() => {
    if (!adapter || !isStanding) return;
    const updater = firmwareNoticeDue(adapter);
    if (!updater) return;
    markFirmwareAsked(adapter.deviceId);
    push('/adapter-firmware', { updater, adapter: adapter.name ?? '' });
  }, [adapter, isStanding, push]);
}

/** What is known of an adapter outlives its connection. */
function connectedAdapter({ adapter, activeDeviceId }: LinkSnapshot) {
  return adapter?.deviceId === activeDeviceId ? adapter : null;
}
