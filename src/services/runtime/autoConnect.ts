import { vehicleLink } from '../../platform/modules/vehicleLink';
import { isHeldForUpdater } from '../../vehicle/adapters/firmware';
import { RESTORE_IDENTIFIER } from '../../vehicle/adapters/profiles';
import { getRuntime } from './appRuntime';

let attempt: Promise<void> | null = null;

/**
 * Connects the remembered adapters, whichever answers. All who ask during an attempt share it. It ends when the car's
 * data flow or nothing can be reached: with the ignition off that may be never.
 */
export function autoConnect(): Promise<void> {
  attempt ??= connect().finally(() => {
    attempt = null;
  });
  return attempt;
}

/** For those who have nothing to do with the outcome. */
export function tryAutoConnect(): void {
  autoConnect().catch(error => console.warn('auto-connect failed', error));
}

async function connect(): Promise<void> {
  const { link } = getRuntime();
  const { activeDeviceId, link: state } = link.getSnapshot();
  if (activeDeviceId !== null && state !== 'error') return;
  if (isHeldForUpdater() || vehicleLink.getBluetoothState() === 'notDetermined') return;
  await vehicleLink.initialize(RESTORE_IDENTIFIER);
  await link.autoConnect(['emulator']);
}
