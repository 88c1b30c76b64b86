// The vehicle link, over the browser's real Web Bluetooth.
import { memoryStore } from '../src/platform/kvStore';
import { vehicleLink } from '../src/platform/modules/vehicleLink';
import { NativeDiscovery } from '../src/vehicle/adapters/discovery';
import { NativeTransport } from '../src/vehicle/adapters/nativeTransport';
import { VehicleLinkCore } from '../src/vehicle/link/vehicleLinkCore';
import { createClock } from '../src/vehicle/linkClock';

const link = new VehicleLinkCore({
  clock: createClock(vehicleLink.nowUs),
  store: memoryStore(),
  discovery: new NativeDiscovery(() => false),
  createTransport: ({ id, transport }, remembered) => new NativeTransport(id, transport, remembered),
});

const heard = { speeds: [] as number[], canFrames: 0, events: [] as string[] };
link.onSpeed(({ raw }) => heard.speeds.push(raw));
link.onCanFrames(frames => {
  heard.canFrames += frames.length;
});
link.onLinkEvent(({ type }) => heard.events.push(type));

// The browser's emulated devices cannot notify. Reading the characteristic raises the same event.
let notifying: BluetoothRemoteGATTCharacteristic | null = null;
const { prototype } = (
  globalThis as unknown as Record<string, { prototype: BluetoothRemoteGATTCharacteristic }>
).BluetoothRemoteGATTCharacteristic;
const { startNotifications } = prototype;
prototype.startNotifications = function () {
  notifying = this;
  return startNotifications.call(this);
};

const bench = { link, heard, notify: () => notifying?.readValue().then(() => {}) };

declare global {
  var vehicle: typeof bench;
}
globalThis.vehicle = bench;
document.body.addEventListener('click', () => link.startDiscovery({ byDriver: true }));
