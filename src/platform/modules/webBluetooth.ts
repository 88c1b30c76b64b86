/// <reference types="web-bluetooth" />
import { nowUs } from '../clock';
import { createEvents } from './events';
import { GattSerial } from './gattSerial';
import { normalizeUuid } from './gattUart';
import {
  type BluetoothState,
  type ConnectAnswer,
  type ConnectRequest,
  LinkFailure,
  type VehicleLink,
  type VehicleLinkEvents,
} from './vehicleLinkTypes';

/** Chrome may never tell how a connect to a lost device ended. */
const ATTEMPT_MS = 20_000;
/** This long it rests before the next try. */
const RETRY_MS = 1000;

const ID_PREFIX = 'ble:';

/**
 * BLE adapters over Web Bluetooth. A page sees only devices that the user picked in the browser's chooser, which
 * opens after a tap. The browser's own device ids may change from page to page, so a device goes by its name.
 */
export function createWebBluetoothLink(bluetooth: Bluetooth | undefined): VehicleLink {
  const events = createEvents<VehicleLinkEvents>();
  const known = new Map<string, BluetoothDevice>();
  let available = true;
  let published: BluetoothState | null = null;
  let scan = 0;
  /** Settled once the browser has named the devices it lets the page use. */
  let ready: Promise<void>;

  /** Counts connects and disconnects: an older attempt stops when it changes. */
  let attempt = 0;
  /** Ends the current attempt, whatever it waits for. */
  let giveUp = (_reason: LinkFailure) => {};
  let device: BluetoothDevice | null = null;
  let serial: GattSerial | null = null;

  function state(): BluetoothState {
    if (!bluetooth) return 'unsupported';
    if (!available) return 'poweredOff';
    return known.size > 0 ? 'poweredOn' : 'notDetermined';
  }

  function publishState(): void {
    if (state() === published) return;
    published = state();
    events.emit('onBluetoothState', { state: published });
  }

  function setAvailable(value: boolean): void {
    available = value;
    publishState();
  }

  function remember(found: BluetoothDevice): string {
    const id = ID_PREFIX + (found.name ?? found.id);
    if (known.get(id) !== found) {
      known.set(id, found);
      found.addEventListener('gattserverdisconnected', () => {
        if (found === device) drop('the adapter closed the link');
      });
    }
    publishState();
    return id;
  }

  function drop(reason: string): void {
    const lost = serial;
    if (!lost) return;
    serial = null;
    // The loss first: whoever hears of it closes the session before the exchange under way fails.
    events.emit('onLinkState', { state: 'disconnected', reason });
    lost.drop(reason);
  }

  async function findAllowed(): Promise<void> {
    if (!bluetooth) return;
    setAvailable((await bluetooth.getAvailability?.()) ?? true);
    // Behind a flag in Chrome; without it every page load needs one tap.
    for (const allowed of (await bluetooth.getDevices?.().catch(() => [])) ?? []) remember(allowed);
  }

  function initialize(): Promise<void> {
    ready = findAllowed();
    return ready;
  }

  async function choose(options: RequestDeviceOptions): Promise<BluetoothDevice> {
    if (!bluetooth) throw new LinkFailure('device-not-found', 'no Web Bluetooth in this browser');
    try {
      return await bluetooth.requestDevice(options);
    } catch (error) {
      const { name, message } = error as DOMException;
      // The site or the browser's settings forbid Bluetooth; closing the chooser is a plain "not found".
      throw new LinkFailure(
        name === 'NotAllowedError' ? 'bluetooth-unauthorized' : 'device-not-found',
        message,
      );
    }
  }

  async function findDevice({ id, profiles }: ConnectRequest): Promise<BluetoothDevice> {
    await ready;
    const found = known.get(id);
    if (found) return found;
    const optionalServices = profiles.map(({ service }) => fullUuid(service));
    const chosen = await choose({ filters: [{ name: id.slice(ID_PREFIX.length) }], optionalServices });
    remember(chosen);
    return chosen;
  }

  async function openSerial(target: BluetoothDevice, request: ConnectRequest): Promise<GattSerial> {
    let isLate = false;
    const open = async () => {
      const server = await target.gatt!.connect();
      if (isLate) throw new Error('given up');
      return GattSerial.open(server, request, (text, rxUs) => events.emit('onUnsolicited', { text, rxUs }));
    };
    let timer: ReturnType<typeof setTimeout> | undefined;
    const limit = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        isLate = true;
        target.gatt?.disconnect();
        reject(new Error(`no answer in ${ATTEMPT_MS / 1000} s`));
      }, ATTEMPT_MS);
    });
    return Promise.race([open(), limit]).finally(() => clearTimeout(timer));
  }

  /** Ends the connection, or the attempt at one. */
  function release(): void {
    attempt++;
    giveUp(new LinkFailure('cancelled', 'the connect was ended'));
    const open = serial;
    const target = device;
    serial = null;
    device = null;
    target?.gatt?.disconnect();
    open?.drop('disconnected');
  }

  async function connect(request: ConnectRequest) {
    release();
    const mine = attempt;
    const over = new Promise<never>((_, reject) => {
      giveUp = reject;
    });
    // It also ends attempts that have long succeeded.
    over.catch(() => {});

    const target = await Promise.race([findDevice(request), over]);
    device = target;
    const { timeoutMs } = request;
    let problem = 'no answer';
    const tooLate = () =>
      giveUp(new LinkFailure('timeout', `no connection in ${timeoutMs / 1000} s: ${problem}`));
    const timer = timeoutMs > 0 ? setTimeout(tooLate, timeoutMs) : undefined;
    try {
      for (;;) {
        try {
          const opened = await Promise.race([openSerial(target, request), over]);
          if (mine !== attempt) throw new LinkFailure('cancelled');
          serial = opened;
          return answerFor(target, opened);
        } catch (error) {
          if (error instanceof LinkFailure) throw error;
          if ((await bluetooth?.getAvailability?.()) === false) {
            setAvailable(false);
            throw new LinkFailure('bluetooth-off', 'Bluetooth is off');
          }
          problem = error instanceof Error ? error.message : String(error);
        }
        await Promise.race([new Promise(resolve => setTimeout(resolve, RETRY_MS)), over]);
      }
    } catch (error) {
      if (mine === attempt) target.gatt?.disconnect();
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  bluetooth?.addEventListener?.('availabilitychanged', event =>
    setAvailable((event as Event & { value: boolean }).value),
  );
  // At once: a remembered adapter connects by itself only where the browser lets the page use one.
  ready = findAllowed();
  // Whoever connects hears of it.
  ready.catch(() => {});

  return {
    addListener: events.addListener,
    nowUs,
    getBluetoothState: state,
    initialize,
    scanNeedsTap: true,

    /** Opens the browser's chooser and reports the device picked in it. */
    startScan(serviceUuids, namePrefixes) {
      const run = ++scan;
      const services = serviceUuids.map(fullUuid);
      const filters = [
        ...services.map(service => ({ services: [service] })),
        ...namePrefixes.map(namePrefix => ({ namePrefix })),
      ];
      choose({ filters, optionalServices: services })
        .then(found => {
          const id = remember(found);
          if (run !== scan) return;
          events.emit('onScanBatch', {
            devices: [{ id, transport: 'ble', name: found.name, serviceUuids, seenUs: nowUs() }],
          });
        })
        // Closing the chooser without a choice is no failure.
        .catch(() => {})
        .then(() => {
          if (run === scan) events.emit('onScanEnd', {});
        });
    },
    stopScan() {
      scan++;
    },

    getMfiAccessories: () => [],
    async showMfiPicker() {},

    connect,
    async disconnect() {
      release();
    },

    async transact(command, timeoutMs) {
      if (!serial) throw new LinkFailure('not-connected');
      return serial.transact(command, timeoutMs);
    },
    async writeRaw(text) {
      if (!serial) throw new LinkFailure('not-connected');
      await serial.send(text);
    },
  };
}

function answerFor({ name }: BluetoothDevice, { candidate, dump }: GattSerial): ConnectAnswer {
  const { service, notify, write } = candidate;
  return { gatt: { service, notify, write }, gattDump: dump, deviceInfo: { name }, protocol: null };
}

/** Web Bluetooth takes only the full form, in lower case. */
function fullUuid(uuid: string): string {
  const text = normalizeUuid(uuid).toLowerCase();
  return text.length === 4 ? `0000${text}-0000-1000-8000-00805f9b34fb` : text;
}
