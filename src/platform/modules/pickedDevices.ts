/// <reference types="web-bluetooth" />
import { normalizeUuid } from './gattUart';
import { type BluetoothState, type ConnectRequest, LinkFailure } from './vehicleLinkTypes';

const ID_PREFIX = 'ble:';
/** Shared by all devices without a name, which the next page can't tell apart. */
const NAMELESS_ID = `${ID_PREFIX}?`;

export interface DeviceEvents {
  onState(state: BluetoothState): void;
  onLost(device: BluetoothDevice): void;
}

/**
 * The Bluetooth devices that the page may use: those that the user picked in the browser's chooser, which opens after a
 * tap. The browser's own device ids may change from page to page, so a device goes by its name.
 */
export class PickedDevices {
  private readonly known = new Map<string, BluetoothDevice>();
  /** The user did not find his nameless device among those that offer a known service. */
  private showsAll = false;
  private available = true;
  private published: BluetoothState | null = null;
  /** Settled once the browser has named the devices it lets the page use. */
  private ready: Promise<void>;

  constructor(
    private readonly bluetooth: Bluetooth | undefined,
    private readonly events: DeviceEvents,
  ) {
    bluetooth?.addEventListener?.('availabilitychanged', event =>
      this.setAvailable((event as Event & { value: boolean }).value),
    );
    // At once: a remembered adapter connects by itself only where the browser lets the page use one.
    this.ready = this.findAllowed();
    // Whoever connects hears of it.
    this.ready.catch(() => {});
  }

  readonly state = (): BluetoothState => {
    if (!this.bluetooth) return 'unsupported';
    // First: nobody may connect to a device that the page may not use, and the browser asks only after a tap.
    if (this.known.size === 0) return 'notDetermined';
    return this.available ? 'poweredOn' : 'poweredOff';
  };

  /** Without that the browser opens its chooser for the device. */
  readonly isAllowed = (id: string): boolean => !id.startsWith(ID_PREFIX) || this.known.has(id);

  /** Asks the browser again which devices the page may use. */
  refresh(): Promise<void> {
    this.ready = this.findAllowed();
    return this.ready;
  }

  /**
   * Lets the user pick a device that offers one of the services or whose name begins in one of these ways; without names
   * any device.
   */
  async pick(serviceUuids: string[], namePrefixes?: string[]): Promise<{ id: string; name?: string }> {
    const names = namePrefixes?.map(namePrefix => ({ namePrefix }));
    const picked = await this.choose(serviceUuids, names && [...offering(serviceUuids), ...names]);
    return { id: this.remember(picked), name: picked.name || undefined };
  }

  /** The device to connect to. The user has to pick it when the browser hasn't named it. */
  async find({ id, profiles }: ConnectRequest): Promise<BluetoothDevice> {
    await this.ready;
    const found = this.known.get(id);
    if (found) return found;
    const services = profiles.map(({ service }) => service);
    const chosen =
      id === NAMELESS_ID
        ? await this.chooseNameless(services)
        : await this.choose(services, [{ name: id.slice(ID_PREFIX.length) }]);
    this.remember(chosen, id);
    return chosen;
  }

  /** The user has taken back that the page may use the device. */
  forget(device: BluetoothDevice): void {
    for (const [id, known] of this.known) if (known === device) this.known.delete(id);
    this.publishState();
  }

  /** Whether Bluetooth is known to be off right now. */
  async isOff(): Promise<boolean> {
    if ((await this.bluetooth?.getAvailability?.()) !== false) return false;
    this.setAvailable(false);
    return true;
  }

  private async findAllowed(): Promise<void> {
    if (!this.bluetooth) return;
    this.setAvailable((await this.bluetooth.getAvailability?.()) ?? true);
    // Behind a flag in Chrome; without it every page load needs one tap.
    for (const allowed of (await this.bluetooth.getDevices?.().catch(() => [])) ?? []) this.remember(allowed);
  }

  private async chooseNameless(services: string[]): Promise<BluetoothDevice> {
    try {
      return await this.choose(services, this.showsAll ? undefined : offering(services));
    } catch (error) {
      this.showsAll = true;
      throw error;
    }
  }

  /** `services` are those the page will use. Without filters the user sees whatever is near. */
  private async choose(services: string[], filters?: BluetoothLEScanFilter[]): Promise<BluetoothDevice> {
    if (!this.bluetooth) throw new LinkFailure('device-not-found', 'no Web Bluetooth in this browser');
    const wanted = filters ? { filters } : { acceptAllDevices: true };
    try {
      return await this.bluetooth.requestDevice({ ...wanted, optionalServices: services.map(fullUuid) });
    } catch (error) {
      const { name, message } = error as DOMException;
      // The site or the browser's settings forbid Bluetooth; closing the chooser is a plain "not found".
      throw new LinkFailure(
        name === 'NotAllowedError' ? 'bluetooth-unauthorized' : 'device-not-found',
        message,
      );
    }
  }

  private remember(found: BluetoothDevice, id = found.name ? ID_PREFIX + found.name : NAMELESS_ID): string {
    if (this.known.get(id) !== found) {
      this.known.set(id, found);
      found.addEventListener('gattserverdisconnected', () => this.events.onLost(found));
    }
    this.publishState();
    return id;
  }

  private setAvailable(value: boolean): void {
    this.available = value;
    this.publishState();
  }

  private publishState(): void {
    const state = this.state();
    if (state === this.published) return;
    this.published = state;
    this.events.onState(state);
  }
}

function offering(services: string[]): BluetoothLEScanFilter[] {
  return services.map(service => ({ services: [fullUuid(service)] }));
}

/** Web Bluetooth takes only the full form, in lower case. */
function fullUuid(uuid: string): string {
  const text = normalizeUuid(uuid).toLowerCase();
  return text.length === 4 ? `0000${text}-0000-1000-8000-00805f9b34fb` : text;
}
