import { vehicleLink } from '../../platform/modules/vehicleLink';
import { GATT_PROFILES, NAME_PREFIXES, RESTORE_IDENTIFIER } from './profiles';

export interface ScannedDevice {
  id: string;
  transport: string;
  name: string | null;
  /** dBm; absent for accessories and emulators. */
  rssi?: number;
  serviceUuids?: string[];
  lastSeenUs: number;
}

export interface SearchOptions {
  /** The driver asked for it with a tap, which some devices need before they search. */
  byDriver?: boolean;
  /** Also devices that don't look like adapters, where the search would leave them out. */
  anyDevice?: boolean;
}

/** The search for adapters, as the link uses it. */
export interface Discovery {
  /** `onEnd`: the search ended by itself. */
  start(onDevices: (devices: ScannedDevice[]) => void, onEnd: () => void, options?: SearchOptions): void;
  stop(): void;
  /** Shows the system's picker for accessories. */
  pairMfi?(): Promise<void>;
  /** The ids of the accessories present now. */
  mfiPresent?(): string[];
  /** Whether an adapter can be connected without a question to the driver. */
  isAllowed?(id: string): boolean;
}

/** Emulated adapters of the developer tools. */
export const EMULATOR_DEVICES: readonly ScannedDevice[] = [
  { id: 'emulator:genuine', transport: 'emulator', name: 'Emulator · ELM327 v1.5', lastSeenUs: 0 },
  { id: 'emulator:clone', transport: 'emulator', name: 'Emulator · clone v2.1', lastSeenUs: 0 },
  { id: 'emulator:stn', transport: 'emulator', name: 'Emulator · OBDLink (STN)', lastSeenUs: 0 },
  { id: 'emulator:vlinker', transport: 'emulator', name: 'Emulator · vLinker FD', lastSeenUs: 0 },
];

const SEARCH_MS = 60_000;

export class NativeDiscovery implements Discovery {
  /** Ends the search under way. */
  private end: (() => void) | null = null;

  constructor(private readonly includeEmulators: () => boolean) {}

  start(
    onDevices: (devices: ScannedDevice[]) => void,
    onEnd: () => void,
    { byDriver = false, anyDevice = false }: SearchOptions = {},
  ): void {
    this.stop();
    const offerAccessories = (accessories: { id: string; name: string }[]) => {
      const lastSeenUs = vehicleLink.nowUs();
      onDevices(accessories.map(({ id, name }) => ({ id, transport: 'mfi', name, lastSeenUs })));
    };
    if (this.includeEmulators()) {
      const lastSeenUs = vehicleLink.nowUs();
      onDevices(EMULATOR_DEVICES.map(device => ({ ...device, lastSeenUs })));
    }
    offerAccessories(vehicleLink.getMfiAccessories());
    if (vehicleLink.scanNeedsTap && !byDriver) {
      onEnd();
      return;
    }

    const finish = () => {
      this.stop();
      onEnd();
    };
    const subscriptions = [
      vehicleLink.addListener('onScanBatch', ({ devices }) =>
        onDevices(
          devices.map(({ id, transport = 'ble', name = null, rssi, serviceUuids, seenUs }) => {
            return { id, transport, name, rssi, serviceUuids, lastSeenUs: seenUs };
          }),
        ),
      ),
      vehicleLink.addListener('onMfiChange', ({ accessories }) => offerAccessories(accessories)),
      vehicleLink.addListener('onScanEnd', finish),
    ];
    const timer = vehicleLink.scanNeedsTap ? undefined : setTimeout(finish, SEARCH_MS);
    const end = () => {
      clearTimeout(timer);
      for (const subscription of subscriptions) subscription.remove();
      vehicleLink.stopScan();
    };
    this.end = end;

    vehicleLink.initialize(RESTORE_IDENTIFIER).then(
      () => {
        // A scan started after the end of the search would run until the app ends.
        if (this.end !== end) return;
        const services = GATT_PROFILES.map(({ service }) => service);
        vehicleLink.startScan(services, anyDevice ? undefined : [...NAME_PREFIXES]);
      },
      error => console.warn('no scan for adapters', error),
    );
  }

  stop(): void {
    const end = this.end;
    this.end = null;
    end?.();
  }

  pairMfi(): Promise<void> {
    return vehicleLink.showMfiPicker(null);
  }

  mfiPresent(): string[] {
    return vehicleLink.getMfiAccessories().map(({ id }) => id);
  }

  isAllowed(id: string): boolean {
    return vehicleLink.isAllowed?.(id) ?? true;
  }
}
