import { useEffect, useSyncExternalStore } from 'react';
import { stringsNow } from '../../i18n/provider';
import { onAppState } from '../../platform/appState';
import { showAlert } from '../../platform/dialogs';
import { vehicleLink } from '../../platform/modules/vehicleLink';
import { observable } from '../../platform/observable';
import { backgroundLocation, notifications } from '../../platform/permissions';
import type { RecorderSnapshot } from '../../triplog/tripRecorder';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { noticesNeedPermission } from '../noticePermission';
import { isWakeOffered, markWakeOffered } from '../settings/preferences';
import type { Source } from '../source';
import { askLocationAlways } from './locationAlways';

/** A device of the car whose coming into range starts the app. */
export interface WakeDevice {
  address: string;
  name?: string;
}

export interface WakeSetupState {
  supported: boolean;
  on: boolean;
  devices: WakeDevice[];
  /** Null until known. */
  locationAlways: boolean | null;
  /** The driver is being asked. */
  busy: boolean;
}

export interface WakeSetupDeps {
  link: Source<Pick<LinkSnapshot, 'activeDeviceId' | 'devices'>> & { disconnect(): Promise<void> };
  recorder: Pick<Source<Pick<RecorderSnapshot, 'state'>>, 'getSnapshot'>;
  autoConnect(): Promise<void>;
}

/** Sets up that the car starts the app. */
export class WakeSetup {
  private readonly state = observable<WakeSetupState>({
    supported: wakeSupported(),
    ...devicesNow(),
    locationAlways: null,
    busy: false,
  });

  constructor(private readonly deps: WakeSetupDeps) {}

  getSnapshot = (): WakeSetupState => this.state.get();

  subscribe = this.state.subscribe;

  refresh = async (): Promise<void> => {
    this.update(devicesNow());
    const locationAlways = await backgroundLocation.get().then(
      ({ granted }) => granted,
      () => null,
    );
    this.update({ locationAlways });
  };

  /** Lets the driver pick a device, `adapterId` being the adapter in use, if any. False: nothing was set up. */
  turnOn = async (adapterId: string | null): Promise<boolean> => {
    this.update({ busy: true });
    try {
      const picked = await this.pick(adapterId);
      if (!picked) return false;
      if (this.isClassic(picked)) {
        vehicleLink.forgetWakeDevice?.(picked.address);
        const { wakeAdapterPickedTitle, wakeAdapterPickedBody } = stringsNow();
        showAlert(wakeAdapterPickedTitle, wakeAdapterPickedBody);
        return false;
      }
      if (noticesNeedPermission()) await unlessFailed(notifications.request());
      await unlessFailed(askLocationAlways());
      return true;
    } finally {
      this.update({ busy: false });
      void this.refresh();
    }
  };

  turnOff = (): void => {
    for (const { address } of this.state.get().devices) vehicleLink.forgetWakeDevice?.(address);
    void this.refresh();
  };

  allowLocation = async (): Promise<void> => {
    await unlessFailed(askLocationAlways());
    await this.refresh();
  };

  private async pick(adapterId: string | null): Promise<WakeDevice | null> {
    const { link, recorder, autoConnect } = this.deps;
    const { devices, activeDeviceId } = link.getSnapshot();
    const active = devices.find(({ id }) => id === activeDeviceId);
    // A connected adapter is silent, so the system's picker would not find it.
    const isFreed = active?.transport === 'ble' && recorder.getSnapshot().state !== 'recording';
    if (isFreed) await unlessFailed(link.disconnect());
    const picked = await unlessFailed(vehicleLink.addWakeDevice?.(adapterId));
    // Not waited for: with the ignition off it ends only when the car is started.
    if (isFreed) void unlessFailed(autoConnect());
    return picked ?? null;
  }

  private isClassic({ address }: WakeDevice): boolean {
    const { devices, activeDeviceId } = this.deps.link.getSnapshot();
    return isClassicAdapter(address, [...devices.map(({ id }) => id), activeDeviceId ?? '']);
  }

  private update(change: Partial<WakeSetupState>): void {
    this.state.set({ ...this.state.get(), ...change });
  }
}

/** Classic Bluetooth adapters don't announce themselves, so they can't start the app. */
export function isClassicAdapter(address: string, deviceIds: string[]): boolean {
  const id = `spp:${address}`.toLowerCase();
  return deviceIds.some(known => known.toLowerCase() === id);
}

export function wakeSupported(): boolean {
  return vehicleLink.wakeSupported?.() ?? false;
}

/** The adapter to look for among the car's devices: the one in use, or one that was. */
export function knownAdapter({
  activeDeviceId,
  devices,
}: Pick<LinkSnapshot, 'activeDeviceId' | 'devices'>): string | null {
  return activeDeviceId ?? devices.find(({ rank }) => rank === 'remembered')?.id ?? null;
}

/** Whether to offer it to the driver, which is done once. */
export function wakeToOffer(): boolean {
  if (isWakeOffered() || !wakeSupported()) return false;
  if (!devicesNow().on) return true;
  markWakeOffered();
  return false;
}

/** For components. What the driver changes in the phone's settings is seen on the way back. */
export function useWakeSetup(setup: WakeSetup) {
  useEffect(() => {
    void setup.refresh();
    return onAppState(state => {
      if (state === 'active') void setup.refresh();
    });
  }, [setup]);
  const state = useSyncExternalStore(setup.subscribe, setup.getSnapshot);
  const { turnOn, turnOff, allowLocation } = setup;
  return { ...state, turnOn, turnOff, allowLocation };
}

function devicesNow(): Pick<WakeSetupState, 'devices' | 'on'> {
  const devices = wakeSupported() ? (vehicleLink.wakeDevices?.() ?? []) : [];
  return { devices, on: devices.length > 0 };
}

async function unlessFailed<T>(step: Promise<T> | undefined): Promise<T | undefined> {
  try {
    return await step;
  } catch (error) {
    console.warn('wake set-up', error);
    return undefined;
  }
}
